import type { AvatarGeneratorStyle } from '@quillstead/avatar-generator/avatar'
import { GENERATOR_STYLES, parseAvatarUrl } from '@quillstead/avatar-references/avatar-references'
import { compactError } from '../environment/shared-helpers.ts'
import type { SchemeRequest } from '../host/desktop-host.ts'

export interface AvatarSchemeDependencies {
  /** Draws the same SVG text for the same style and seed, so a drawing that was forgotten comes back unchanged. */
  drawAvatar(style: AvatarGeneratorStyle, seed: string): string
}

export interface AvatarScheme {
  handleQuillsteadAvatarProtocolRequest(request: Pick<SchemeRequest, 'url'>): Promise<Response>
}

const REMEMBERED_DRAWINGS = 500

export function createAvatarScheme({ drawAvatar }: AvatarSchemeDependencies): AvatarScheme {
  const drawings = new Map<string, string>()

  function draw(url: string): string {
    const svg = drawings.get(url) ?? drawAnew(url)
    // Asked for last, forgotten last.
    drawings.delete(url)
    drawings.set(url, svg)
    const [oldest] = drawings.keys()
    if (drawings.size > REMEMBERED_DRAWINGS && oldest !== undefined) drawings.delete(oldest)
    return svg
  }

  function drawAnew(url: string): string {
    const { style, seed } = parseAvatarUrl(url) ?? { style: 'agent', seed: 'agent' }
    return drawAvatar(GENERATOR_STYLES[style], seed)
  }

  return {
    async handleQuillsteadAvatarProtocolRequest({ url }) {
      try {
        return new Response(draw(url), {
          headers: {
            'Content-Type': 'image/svg+xml; charset=utf-8',
            'Cache-Control': 'public, max-age=31536000, immutable',
            'Access-Control-Allow-Origin': '*',
          },
        })
      } catch (error) {
        return new Response(compactError(error), { status: 500 })
      }
    },
  }
}
