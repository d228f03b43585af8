/*
 * Holds a complete web page as a string, a list of host names, and a function that hands a notice
 * about a framed page to the listeners of this window. The page carries its style and drawing
 * within itself, so it shows without loading anything else.
 */
import type { SiteNotice } from '@quillstead/types/site-messages'

/**
 * The header has 40px of padding at its sides. The drawing takes it back with margins of -40px and
 * a width of 100% + 80px, so the meadow reaches both edges; change these numbers together.
 */
export const SITE = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Summer in the yard</title><style>
  body { margin: 0; background: #fff5e6; color: #4a2545; font: 18px/1.5 Avenir, 'Century Gothic', sans-serif }
  header { background: #cfe9e4; padding: 40px 40px 0 }
  h1 { color: #cf3f27; font: 800 72px/1 Rockwell, 'Roboto Slab', serif; margin: 0 0 24px }
  h2 { color: #b83520; font: 700 24px/1.2 Rockwell, 'Roboto Slab', serif; margin: 0 }
  header p { margin: 0; width: 300px }
  header svg { display: block; margin: 0 -40px; width: calc(100% + 80px) }
  main { display: grid; gap: 24px; grid-template-columns: repeat(3, 1fr); padding: 32px 40px }
  main p { margin: 4px 0 }
  </style><header><h1>Summer<br>in the yard</h1><p>Saturday 20 June, from four o’clock until the lanterns go out</p>
  <svg viewBox="0 0 700 200" aria-hidden="true"><circle cx="520" cy="90" r="62" fill="#fdc53e"/>
  <path d="M0 150q350-90 700 0v50H0z" fill="#6cae6d"/><path d="M60 140v-50M640 140v-60" stroke="#4a2545" stroke-width="10"/>
  <circle cx="60" cy="60" r="38" fill="#1f5c41"/><circle cx="640" cy="56" r="32" fill="#1f5c41"/>
  <path d="M200 124h270v16H200z" fill="#fff5e6"/><path d="M220 140v44M450 140v44" stroke="#4a2545" stroke-width="8"/>
  <path d="M300 124a28 28 0 0 1 56 0z" fill="#cf3f27"/></svg></header>
  <main><section><h2>Four</h2><p>Cake and lemonade under the pear tree</p></section>
  <section><h2>Six</h2><p>The long table: everybody brings a dish</p></section>
  <section><h2>Nine</h2><p>Lanterns, and songs that all of us know</p></section></main></html>`

/** More than a line holds. */
export const REFUSED_HOSTS = [
  'pictures.example',
  ...['fonts', 'maps', 'films', 'weather', 'tickets', 'newsletter', 'comments'].map((name) => `${name}.yard.example`),
]

/** In the application the window's host says so. */
export function tellOfSite({ contentWindow: source }: HTMLIFrameElement, notice: SiteNotice): void {
  // Listeners run before this returns. The frame's own window is given as source, so a listener
  // that compares sources can tell which frame is meant.
  window.dispatchEvent(new MessageEvent('message', { source, data: notice }))
}
