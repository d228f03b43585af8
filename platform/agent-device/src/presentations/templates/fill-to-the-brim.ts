import type { Layout, Page } from '@quillstead/office-engine/writing/page'

/** The texts of a slide with as many letters as there is room for. */
export function fillToTheBrim(page: Page, room: Layout['room']): Pick<Page, 'title' | 'text' | 'items'> {
  const language = CHINESE.test([page.title, page.text, ...(page.items ?? [])].join('')) ? 'zh' : 'en'
  const fill = (text: string, letters = text.length) => withLongerEnd(text, letters, language)
  return {
    ...(page.title && { title: fill(page.title, room.title) }),
    ...(page.text && { text: fill(page.text, room.text) }),
    ...(page.items && { items: page.items.map((item, index) => fill(item, room.items?.[index])) }),
  }
}

/** The lines before the last stay, since each may have a look of its own. */
function withLongerEnd(text: string, letters: number, language: keyof typeof WORDS): string {
  const lines = text.split('\n')
  const last = lines.pop()!
  const [mark = ''] = /^\s*(- )?/.exec(last)!
  const rest = Math.max(letters - lines.join('').length, last.length - mark.length)
  const words = wordsOf(rest, language)
  return [...lines, words === '' ? last : mark + words].join('\n')
}

/** Whole words, and no more letters than these. */
function wordsOf(letters: number, language: keyof typeof WORDS): string {
  const { words, joint } = WORDS[language]
  let text = ''
  for (let index = 0; ; index += 1) {
    const longer = (text && text + joint) + words[index % words.length]!
    if (longer.length > letters) return text
    text = longer
  }
}

const CHINESE = /\p{Script=Han}/u
const WORDS = {
  en: {
    words: 'Here is room for as many words as you can see, and slides look best with fewer.'.split(' '),
    joint: ' ',
  },
  zh: { words: Array.from('这里最多可以容纳这么多文字，内容越少，页面越好看。'), joint: '' },
}
