import { Resvg, type ResvgRenderOptions } from '@resvg/resvg-wasm'
import { picturePath } from './scene-format.ts'

/** Draws a slide with the pictures of its presentation. The image is there while `read` looks at it. */
export function renderSvg<Result>(
  svg: string,
  fitTo: ResvgRenderOptions['fitTo'],
  pictures: ReadonlyMap<string, Uint8Array>,
  read: (image: ReturnType<InstanceType<typeof Resvg>['render']>) => Result,
): Result {
  const drawing = new Resvg(svg, { fitTo, font: { loadSystemFonts: false } })
  try {
    for (const address of new Set(drawing.imagesToResolve() as string[])) {
      const picture = pictures.get(picturePath(address) ?? '')
      if (picture) drawing.resolveImage(address, picture)
    }
    const image = drawing.render()
    try {
      return read(image)
    } finally {
      image.free()
    }
  } finally {
    drawing.free()
  }
}
