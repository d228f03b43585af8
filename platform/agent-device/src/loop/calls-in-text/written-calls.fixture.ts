const json = (value: object) => JSON.stringify(value)

/** How models write a call into their text where the server doesn't read it. */
export const WRITTEN_CALLS: Readonly<Record<string, (name: string, args: object) => string>> = {
  'a marked call': (name, args) => `<tool_call>\n${json({ name, arguments: args })}\n</tool_call>`,
  'a marked call without its end': (name, args) => `<tool_call>${json({ name, arguments: args })}<|im_end|>`,
  'a call with marked parameters': (name, args) => {
    const parameters = Object.entries(args).map(([key, value]) => `<parameter=${key}>\n${value}\n</parameter>\n`)
    return `<tool_call>\n<function=${name}>\n${parameters.join('')}</function>\n</tool_call>`
  },
  'a function in a mark': (name, args) => `<function=${name}>${json(args)}</function>`,
  'a mark of its own': (name, args) => `<|python_tag|>${json({ name, parameters: args })}<|eom_id|>`,
  'a list of calls': (name, args) => `[TOOL_CALLS][${json({ name, arguments: args })}]`,
  'nothing but JSON': (name, parameters) => json({ name, parameters }),
  'JSON in a fence': (name, args) =>
    `\`\`\`json\n${JSON.stringify({ type: 'function', function: { name, arguments: args } }, null, 2)}\n\`\`\``,
}
