import type { ModuleFunction, ModuleLoader } from '@quillstead/quilloffice/contracts/loaders'
import { moduleObject } from '../module-object.ts'

/**
 * HarfBuzz, with requests and replies in words. To shape: the direction (0 for that of the script), the script as its tag (0
 * to guess it), ten zeros, and the code points. The reply is the number of glyphs, the units of an em, six zeros, and for
 * each glyph its number, the code point that it begins with, its advance and offset (each x and y), and a zero. To measure:
 * anything; the reply is how far the font reaches up and down, the gap between lines, the units of an em, and two zeros.
 */
export const loadText: ModuleLoader = async (_compiled, instantiate) => {
  const env = { emscripten_resize_heap: (byteLength: number) => grow(memory, byteLength >>> 0) }
  const instance = instantiate({ env })
  const memory = instance.exports.memory as WebAssembly.Memory
  const module = moduleObject(instance)
  const hb = module.exports as Readonly<Record<string, ModuleFunction>>
  hb.__wasm_call_ctors!()

  function version(): number {
    const parts = module.malloc(12)
    hb.hb_version!(parts, parts + 4, parts + 8)
    const [major = 0, minor = 0, micro = 0] = module.words.subarray(parts / 4)
    module.free(parts)
    return (major << 16) | (minor << 8) | micro
  }

  function withFont(font: number, byteLength: number, use: (font: number, unit: number) => Uint32Array): Uint32Array {
    const blob = hb.hb_blob_create!(font, byteLength, READ_ONLY, 0, 0)!
    const face = hb.hb_face_create!(blob, 0)!
    const sized = hb.hb_font_create!(face)!
    try {
      return use(sized, hb.hb_face_get_upem!(face)!)
    } finally {
      hb.hb_font_destroy!(sized)
      hb.hb_face_destroy!(face)
      hb.hb_blob_destroy!(blob)
    }
  }

  /** The language stands in the module's memory, as text. */
  function shape(
    font: number,
    unit: number,
    request: Uint32Array,
    language: number,
    languageBytes: number,
  ): Uint32Array {
    const [direction = 0, script = 0] = request
    const text = request.subarray(SHAPE_HEADER)
    const buffer = hb.hb_buffer_create!()!
    const codePoints = module.malloc(text.length * 4)
    try {
      module.words.set(text, codePoints / 4)
      hb.hb_buffer_add_codepoints!(buffer, codePoints, text.length, 0, text.length)
      if (direction !== 0) hb.hb_buffer_set_direction!(buffer, direction)
      if (script !== 0) hb.hb_buffer_set_script!(buffer, script)
      hb.hb_buffer_set_language!(buffer, hb.hb_language_from_string!(language, languageBytes)!)
      hb.hb_buffer_guess_segment_properties!(buffer)
      hb.hb_shape!(font, buffer, 0, 0)
      const count = hb.hb_buffer_get_length!(buffer)!
      const glyphs = hb.hb_buffer_get_glyph_infos!(buffer, 0)! / 4
      const places = hb.hb_buffer_get_glyph_positions!(buffer, 0)! / 4
      const { words } = module
      const reply = new Uint32Array(8 + count * 7)
      reply.set([count, unit])
      for (let index = 0; index < count; index += 1) {
        const glyph = glyphs + index * 5
        reply.set([words[glyph]!, words[glyph + 2]!], 8 + index * 7)
        reply.set(words.subarray(places + index * 5, places + index * 5 + 4), 10 + index * 7)
      }
      return reply
    } finally {
      module.free(codePoints)
      hb.hb_buffer_destroy!(buffer)
    }
  }

  function measure(font: number, unit: number): Uint32Array {
    const extents = module.malloc(48)
    hb.hb_font_get_h_extents!(font, extents)
    const reply = Uint32Array.of(...module.words.subarray(extents / 4, extents / 4 + 3), unit, 0, 0)
    module.free(extents)
    return reply
  }

  function handOut(reply: Uint32Array, pointerSlot: number, countSlot: number): number {
    const pointer = module.malloc(reply.length * 4)
    if (pointer === 0) return OUT_OF_MEMORY
    module.words.set(reply, pointer / 4)
    module.words[pointerSlot / 4] = pointer
    module.words[countSlot / 4] = reply.length
    return 0
  }

  return moduleObject(instance, {
    _qo_hb_version: version,
    _qo_hb_free(pointer = 0) {
      module.free(pointer)
      return undefined
    },
    _qo_hb_shape: (font = 0, bytes = 0, request = 0, count = 0, language = 0, languageBytes = 0, ...slots) => {
      if (count <= SHAPE_HEADER) return MALFORMED
      const words = module.words.slice(request / 4, request / 4 + count)
      const reply = withFont(font, bytes, (sized, unit) => shape(sized, unit, words, language, languageBytes))
      return handOut(reply, slots[0]!, slots[1]!)
    },
    _qo_hb_measure_font: (font = 0, bytes = 0, _request = 0, _count = 0, ...slots) =>
      handOut(withFont(font, bytes, measure), slots[0]!, slots[1]!),
    _qo_hb_outline_font: () => UNSUPPORTED,
    _qo_hb_caret_font: () => UNSUPPORTED,
  })
}

const READ_ONLY = 1
const SHAPE_HEADER = 12
const MALFORMED = 1
const UNSUPPORTED = 3
/** Ends the use of the module. */
const OUT_OF_MEMORY = 2
const PAGE_BYTES = 65_536
const MAX_BYTES = 1024 * 1024 * 1024

function grow(memory: WebAssembly.Memory, byteLength: number): number {
  if (byteLength > MAX_BYTES) return 0
  const missing = Math.ceil((byteLength - memory.buffer.byteLength) / PAGE_BYTES)
  try {
    // Some more, so it needn't grow with each font.
    memory.grow(Math.max(missing, 64))
    return 1
  } catch {
    return 0
  }
}
