import { accessibilityFaults } from './accessibility-faults.ts'
import type { Gallery } from './open-gallery.ts'

/** Each shows every screen in its usual state. The other states take turns. */
export const LANGUAGES = ['en', 'zh']

/** What keeps somebody out of the scenes of a page. */
export async function findBarriers(gallery: Gallery, language: string): Promise<string[]> {
  const page = await gallery.open(`?lang=${language}`, { reducedMotion: 'reduce' })
  const scenes = await page.locator('a').evaluateAll((links) => links.map((link) => link.getAttribute('href')!))
  const nameOf = (scene: string) => new URLSearchParams(scene).get('scene')
  const shown = scenes.filter((scene, index) => {
    const isUsual = nameOf(scene) !== nameOf(scenes[index - 1] ?? '')
    return isUsual || index % LANGUAGES.length === LANGUAGES.indexOf(language)
  })
  const found: string[] = []
  for (const scene of shown) {
    await page.evaluate(`showScene(${JSON.stringify(scene)})`)
    const faults = await accessibilityFaults(page, { except: ['region'] })
    found.push(...faults.map((fault) => `${scene} ${fault}`))
  }
  await page.close()
  return found
}
