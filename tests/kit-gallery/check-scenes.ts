import { accessibilityFaults } from './accessibility-faults.ts'
import type { Gallery } from './open-gallery.ts'

/** Every look shows every screen in its usual state. The other states take turns. */
export const LOOKS = ['theme=paper', 'theme=mist&lang=zh', 'theme=sand', 'theme=night&lang=zh']

/** What keeps somebody out of the scenes of a page. */
export async function findBarriers(gallery: Gallery, look: string): Promise<string[]> {
  const page = await gallery.open('', { reducedMotion: 'reduce' })
  const scenes = await page.locator('a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!))
  const nameOf = (scene: string) => new URLSearchParams(scene).get('scene')
  const shown = scenes.filter(
    (scene, index) => nameOf(scene) !== nameOf(scenes[index - 1] ?? '') || index % LOOKS.length === LOOKS.indexOf(look),
  )
  const found: string[] = []
  for (const scene of shown) {
    await page.goto(new URL(`${scene}&${look}`, page.url()).href)
    await page.locator('[data-reached]').waitFor()
    const faults = await accessibilityFaults(page, { except: ['region'] })
    found.push(...faults.map((fault) => `${scene} ${fault}`))
  }
  await page.context().close()
  return found
}
