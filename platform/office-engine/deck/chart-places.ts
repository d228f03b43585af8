/*
 * Swaps the chart frames in a slide's XML for plain rectangles, each filled with a colour of its
 * own, and later swaps those rectangles in the finished SVG for drawn charts. Both steps share one
 * map from the fill colour to the chart's data, fonts and ground, so `hold` has to run before
 * `fill` on the same object. A chart is drawn at the size its rectangle has in the SVG, not at the
 * size in the slide.
 */
import { PackageError } from '@quillstead/office-package/package-error'
import { parseXml } from '@quillstead/office-package/xml'
import { type ChartData, readChart } from './chart-data.ts'
import { drawChart } from './chart-drawing.ts'
import type { Origins } from './inherited-looks.ts'
import { type OpenDeck, targetsOf } from './open-deck.ts'
import { writeSvg } from './svg-tree.ts'
import type { MeasureText } from './text-width.ts'

/** Charts that are drawn here. While the library draws the slide, a rectangle of a colour of its own stands for each. */
export interface ChartPlaces {
  hold(xml: string, path: string, origins: Origins): string
  fill(svg: string): string
}

export function createChartPlaces(parts: OpenDeck['parts'], measure: MeasureText): ChartPlaces {
  const held = new Map<string, { chart: ChartData; fonts: string; ground: string }>()
  let colour = FIRST_COLOUR

  // Follows the frame's relationship id through the targets of the part at `path` to the chart's
  // XML. A missing id, target or part gives undefined, and `hold` then leaves the frame as it was.
  function chartIn(frame: string, path: string, { colourOf }: Origins): ChartData | undefined {
    const [, relation] = /<(?:\w+:)?chart\b[^>]*\s\w+:id="([^"]+)"/.exec(frame) ?? []
    const target = relation && targetsOf(parts, path).find(({ id }) => id === relation)
    const part = target && parts.get(target.path)
    try {
      return part ? readChart(parseXml(part), colourOf) : undefined
    } catch (error) {
      // The library leaves it out, and says so.
      if (error instanceof PackageError) return undefined
      throw error
    }
  }

  return {
    hold: (xml, path, origins) =>
      xml.replace(FRAMES, (frame) => {
        const chart = chartIn(frame, path, origins)
        // Cut before its closing `>` or `/>`, so that the rectangle below can close the tag
        // itself. Quoted values are matched whole because they may contain a `>`.
        const properties = /<(?:\w+:)?cNvPr\b(?:[^>"]|"[^"]*")*>/.exec(frame)?.[0].replace(/\/?>$/, '')
        const [, place, size] = /(<(?:\w+:)?off\b[^>]*>)[^<]*(<(?:\w+:)?ext\b[^>]*\scx=[^>]*>)/.exec(frame) ?? []
        if (!chart || !properties || !place || !size) return frame
        // The counter goes on across calls, so two charts don't share a key. Colours already in
        // this XML are skipped, or `fill` could take an ordinary shape for a chart.
        do colour += 1
        while (xml.includes(hex(colour).toUpperCase()))
        const fonts = ['+mn-lt', '+mn-ea'].flatMap((name) => origins.fontOf(name) ?? [])
        const ground = origins.colourOf(GROUND) ?? '#ffffff'
        held.set(hex(colour), { chart, fonts: [...fonts, 'sans-serif'].join(', '), ground })
        return (
          `<p:sp><p:nvSpPr>${properties}/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>${place}${size}</a:xfrm>` +
          `<a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:solidFill><a:srgbClr val="${hex(colour).toUpperCase()}"/></a:solidFill>` +
          '<a:ln><a:noFill/></a:ln></p:spPr></p:sp>'
        )
      }),

    fill: (svg) =>
      svg.replace(RECTANGLES, (rectangle, _, colourOfPlace: string) => {
        // `RECTANGLES` ignores case, while the keys have the lower case of `toString(16)`.
        const place = held.get(colourOfPlace.toLowerCase())
        const [width, height] = ['width', 'height'].map((name) =>
          Number(new RegExp(`\\s${name}="([\\d.]+)"`).exec(rectangle)?.[1]),
        )
        if (!place || !width || !height) return rectangle
        return writeSvg(drawChart(place.chart, { width, height }, place.fonts, place.ground, measure))
      }),
  }
}

/**
 * The lookahead stops a match at the end of a frame without a chart, instead of running on into
 * the next one.
 */
const FRAMES =
  /<((?:\w+:)?)graphicFrame\b(?:(?!<\/\1graphicFrame>)[^])*?\/drawingml\/2006\/chart"[^]*?<\/\1graphicFrame>/g
const RECTANGLES = /<(rect|path)\b[^>]*\sfill="#(fd[0-9a-f]{4})"[^>]*?(?:\/>|><\/\1>)/gi
const FIRST_COLOUR = 0xfd0000
const GROUND = {
  name: 'solidFill',
  attributes: {},
  children: [{ name: 'schemeClr', attributes: { val: 'bg1' }, children: [] }],
}

function hex(colour: number): string {
  return colour.toString(16)
}
