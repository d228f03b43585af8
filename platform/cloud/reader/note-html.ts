import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'

/** Tags in the text stay text, and addresses that run something lead nowhere. */
export function htmlOfNote(markdown: string): string {
  const { text, restore } = setPicturesAside(markdown)
  const html = micromark(text, { extensions: [gfm()], htmlExtensions: [gfmHtml()] })
  return restore(
    html
      .replaceAll('<table>', '<div class="wide"><table>')
      .replaceAll('</table>', '</table></div>')
      // Whoever serves a picture would learn of each reader, so it is the reader who goes there.
      .replace(/<img src="([^"]*)" alt="([^"]*)"[^>]*>/g, (picture, address: string, name: string) => {
        if (address.startsWith(ASIDE)) return picture
        return address ? `<a href="${address}">${name || address}</a>` : name
      })
      // What lies beside the note isn't shared, and here a link to it would only say that it has ended.
      .replaceAll(/<a href="(?!#|\/\/|[a-z][a-z\d+.-]*:)[^"]*"/gi, '<a'),
  )
}

/** Pictures that the note brings along are long, and Markdown would drop them. */
function setPicturesAside(markdown: string) {
  const pictures: string[] = []
  const text = markdown.replaceAll(BROUGHT_PICTURE, (picture) => `${ASIDE}${pictures.push(picture) - 1}/`)
  const restore = (html: string) =>
    html.replaceAll(SET_ASIDE, (address, index: string) => pictures[Number(index)] ?? address)
  return { text, restore }
}

const ASIDE = 'https://picture.quillstead.invalid/'
const SET_ASIDE = /https:\/\/picture\.quillstead\.invalid\/(\d+)\//g
const BROUGHT_PICTURE = /data:image\/[a-z+.-]+;base64,[a-z\d+/]+=*/gi
