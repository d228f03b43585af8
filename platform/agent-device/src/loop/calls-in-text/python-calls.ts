/** Some models write calls as in Python: `[read_file(path='a.txt', start=1)]`. */
export function isPython(written: string): boolean {
  return /^\s*\[\s*[\w.-]+\(.*\)\s*\]\s*$/s.test(written)
}

/** The same list as JSON, if it is one. */
export function jsonOfPython(written: string): string {
  return written.replace(TOKEN, (token, quote?: string, text?: string, called?: string, argument?: string) => {
    if (quote) return `"${text!.replace(/\\'/g, "'").replace(/(?<!\\)((?:\\\\)*)"/g, '$1\\"')}"`
    if (called) return `{"name":"${called}","arguments":{`
    if (argument) return `"${argument}":`
    return WORDS[token] ?? token
  })
}

/** Texts first, since everything else may stand in them, too. */
const TOKEN = /(["'])((?:\\.|(?!\1)[^\\])*)\1|([\w.-]+)\(|(\w+)\s*=|\)|\b(?:True|False|None)\b/gs

const WORDS: Readonly<Record<string, string | undefined>> = { ')': '}}', True: 'true', False: 'false', None: 'null' }
