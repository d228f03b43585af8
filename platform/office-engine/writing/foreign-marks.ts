import type { Page } from './page.ts'

/**
 * A page without the signs of other kinds of texts, such as Markdown and HTML, which models write by habit. What they mean
 * stays where slides can show it, and else their words do.
 */
export function withoutForeignMarks<Given extends Partial<Page>>(page: Given): Given {
  const { title, text, items, table, chart } = page
  const nameOf = (name: string): string => plainWords(String(name)).replaceAll('**', '')
  return {
    ...page,
    ...(title !== undefined && { title: withHeadings(title, '$1') }),
    ...(text !== undefined && { text: withHeadings(text, '**$1**') }),
    ...(items && { items: items.map((item) => withHeadings(item, '**$1**')) }),
    ...(table && { table: table.map((row) => row.map((cell) => plainWords(String(cell ?? '')))) }),
    ...(chart && {
      chart: {
        ...chart,
        categories: chart.categories.map(nameOf),
        series: chart.series.map((one) => ({ ...one, name: nameOf(one.name) })),
      },
    }),
  }
}

/** "#1" is no heading, and neither is "# of users". "> 40 %" is no quotation. */
function withHeadings(text: string, heading: string): string {
  return plainWords(text)
    .replace(/^[ \t]*(?:>[ \t]*)+(?![^\p{L}\n]*\d)/gmu, '')
    .replace(/^[ \t]*(?:```.*|(?:-{3,}|\*{3,}|_{3,})[ \t]*)(?:\n|$)/gm, '')
    .replace(/^[ \t]*#{1,6}[ \t]+(?!of\b)(.+?)[ \t]*#*$/gm, (_, words: string) =>
      heading.replace('$1', words.replaceAll('**', '')),
    )
}

function plainWords(text: string): string {
  return text
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<(b|strong)>\s*([^<*]+?)\s*<\/\1>/gi, '**$2**')
    .replace(TAGS, '')
    .replace(/!?\[([^\]\n]+)\]\((?=[a-z]+:|[/#.]|www\.)(?:[^()\s]|\([^()\s]*\))*\)/gi, '$1')
    .replace(/<((?:https?:\/\/|mailto:)?[^\s<>]+[.@][^\s<>]+)>/gi, '$1')
    .replace(/`([^`\n]+)`/g, '$1')
    .replace(/\*\*\*(?!\s)([^*\n]+?)\*\*\*/g, '**$1**')
    .replace(/(?<![\p{L}\p{N}*])\*(?![\s*])([^*\n]+?)(?<!\s)\*(?![\p{L}\p{N}*])/gu, '$1')
    .replace(/&(nbsp|lt|gt|quot|amp);/g, (_, name: keyof typeof SIGNS) => SIGNS[name])
}

/** Only those that texts have: "a < b" and "<name>" stay. */
const TAGS = /<\/?(?:a|b|big|code|div|em|font|h[1-6]|i|li|mark|ol|p|s|small|span|strong|sub|sup|u|ul)(?:\s[^<>]*)?>/gi
const SIGNS = { nbsp: '\u00a0', lt: '<', gt: '>', quot: '"', amp: '&' }
