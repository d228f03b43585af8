/**
 * Makes two linked pages that share a style sheet, a picture and a script, all by relative
 * addresses, plus one picture from another host. The script adds a visit to localStorage at every
 * load, before it reports anything. The report waits for load, a frame and a timeout, and another
 * follows whenever scrolling ends. The second page repeats its sentence 4000 times, so that there
 * is room to scroll to 700.
 */
const page = (title: string, text: string) => `<!doctype html>
<title>${title}</title><link rel="stylesheet" href="css/party.css">
<img src="img/sun.svg" alt="A sun"><h1>${title}</h1><a href="way.html">The way</a><input aria-label="Name">
<p>${text}</p><img src="https://pictures.example/us.jpg" alt=""><script src="party.js"></script>`

/** Its script takes the keyboard, counts visits, and tells what shows. Told to, it follows the link or scrolls. */
export const PARTY_SITE = {
  'party/index.html': page('Summer party', 'Saturday at six.'),
  'party/way.html': page('The way', 'Past the mill. '.repeat(4000)),
  'party/css/party.css': 'body { background: rgb(255, 246, 213) }',
  'party/img/sun.svg':
    '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="80"><circle cx="40" cy="40" r="30"/></svg>',
  'party/party.js': `
    localStorage.visits = Number(localStorage.visits ?? 0) + 1
    document.querySelector('input').focus()
    const tell = () => parent.postMessage({
      page: location.pathname,
      colour: getComputedStyle(document.body).backgroundColor,
      picture: document.querySelector('img').naturalWidth,
      visits: Number(localStorage.visits),
      height: scrollY,
    }, '*')
    addEventListener('load', () => requestAnimationFrame(() => setTimeout(tell)))
    addEventListener('scrollend', tell)
    addEventListener('message', ({ data }) => {
      if (data === 'follow') document.querySelector('a').click()
      if (data === 'scroll') scrollTo(0, 700)
    })`,
}
