// Lays layers over each other. In AssemblyScript; `build-modules.ts` makes raster.wasm of it. Who calls it has tested nothing.
//
// A frame is 12 words: 0, the format 1, width, height, the number of layers, the background, and six zeros. Then 6 words for
// each layer: where its pixels begin among the images, its place, its width and height, and its opacity up to 255. Pixels
// have 4 bytes, with their opacity counted in.

const HEADER: u32 = 12
const LAYER: u32 = 6
const MAX_SIDE: u32 = 8192
const MAX_BYTES: u64 = 64 * 1024 * 1024
const ROWS_OF_A_UNIT: u32 = 8

const DONE = 0
const MALFORMED = 1
const UNSUPPORTED = 3

export function _qo_skia_abi(): i32 { return 4 }
export function _qo_skia_execution_abi(): i32 { return 1 }
export function _qo_skia_images_abi(): i32 { return 1 }
export function malloc(bytes: usize): usize { return heap.alloc(bytes) }
export function free(pointer: usize): void { heap.free(pointer) }
export function _qo_skia_free(pointer: usize): void { heap.free(pointer) }

export function _qo_skia_raster(frame: usize, words: u32, pixelSlot: usize, byteSlot: usize): i32 {
  return _qo_skia_raster_images(frame, words, 0, 0, pixelSlot, byteSlot)
}

export function _qo_skia_raster_images(
  frame: usize, words: u32, images: usize, imageBytes: u32, pixelSlot: usize, byteSlot: usize,
): i32 {
  const status = test(frame, words, imageBytes)
  if (status != DONE) return status
  const pixels = heap.alloc(bytesOf(frame))
  drawRows(frame, images, pixels, 0, word(frame, 3))
  store<u32>(pixelSlot, pixels as u32)
  store<u32>(byteSlot, bytesOf(frame) as u32)
  return DONE
}

@unmanaged class Task {
  frame: usize
  images: usize
  pixels: usize
  row: u32
}

/** The frame and its images stay where they are until the task is dropped. */
export function _qo_skia_raster_begin(
  frame: usize, words: u32, images: usize, imageBytes: u32, _hasImages: i32, slots: usize,
): i32 {
  const status = test(frame, words, imageBytes)
  if (status != DONE) return status
  const task = changetype<Task>(heap.alloc(offsetof<Task>()))
  task.frame = frame
  task.images = images
  task.pixels = heap.alloc(bytesOf(frame))
  task.row = 0
  store<u32>(slots, changetype<usize>(task) as u32)
  return DONE
}

export function _qo_skia_raster_step(handle: usize, units: u32, slots: usize): i32 {
  const task = changetype<Task>(handle)
  const height = word(task.frame, 3)
  const end = min(height, task.row + units * ROWS_OF_A_UNIT)
  drawRows(task.frame, task.images, task.pixels, task.row, end)
  task.row = end
  store<u32>(slots, end == height ? 1 : 0)
  return DONE
}

export function _qo_skia_raster_take(handle: usize, pixelSlot: usize, byteSlot: usize): i32 {
  const task = changetype<Task>(handle)
  store<u32>(pixelSlot, task.pixels as u32)
  store<u32>(byteSlot, bytesOf(task.frame) as u32)
  task.pixels = 0
  return DONE
}

export function _qo_skia_raster_drop(handle: usize): void {
  const task = changetype<Task>(handle)
  if (task.pixels) heap.free(task.pixels)
  heap.free(handle)
}

function word(frame: usize, index: u32): u32 { return load<u32>(frame + ((index as usize) << 2)) }

function bytesOf(frame: usize): usize { return word(frame, 2) * word(frame, 3) * 4 }

function test(frame: usize, words: u32, imageBytes: u32): i32 {
  if (words < HEADER) return MALFORMED
  if (word(frame, 1) != 1) return UNSUPPORTED
  const width = word(frame, 2)
  const height = word(frame, 3)
  const layers = word(frame, 4)
  if (width == 0 || height == 0 || width > MAX_SIDE || height > MAX_SIDE) return MALFORMED
  if ((width as u64) * height * 4 > MAX_BYTES || (words as u64) != HEADER + (layers as u64) * LAYER) return MALFORMED
  for (let index: u32 = 0; index < layers; index++) {
    const layer = frame + (((HEADER + index * LAYER) as usize) << 2)
    const right = (word(layer, 1) as u64) + word(layer, 3)
    const bottom = (word(layer, 2) as u64) + word(layer, 4)
    if (right > width || bottom > height || word(layer, 5) > 255) return MALFORMED
    const end = (word(layer, 0) as u64) + (word(layer, 3) as u64) * word(layer, 4) * 4
    if ((word(layer, 0) & 3) != 0 || end > imageBytes) return MALFORMED
  }
  return DONE
}

function drawRows(frame: usize, images: usize, pixels: usize, first: u32, end: u32): void {
  const width = word(frame, 2)
  const background = word(frame, 5)
  const stop = pixels + ((end * width) as usize << 2)
  for (let at = pixels + ((first * width) as usize << 2); at < stop; at += 4) store<u32>(at, background)
  for (let index: u32 = 0; index < word(frame, 4); index++) {
    const layer = frame + (((HEADER + index * LAYER) as usize) << 2)
    const top = word(layer, 2)
    const layerWidth = word(layer, 3)
    const bottom = min(end, top + word(layer, 4))
    for (let row = max(first, top); row < bottom; row++) {
      const source = images + word(layer, 0) + (((row - top) * layerWidth) as usize << 2)
      drawRow(source, pixels + ((row * width + word(layer, 1)) as usize << 2), layerWidth, word(layer, 5))
    }
  }
}

function drawRow(source: usize, target: usize, width: u32, opacity: u32): void {
  const stop = source + ((width as usize) << 2)
  while (source < stop) {
    let colour = load<u32>(source)
    if (opacity < 255) colour = scaled(colour, opacity)
    const rest = 255 - (colour >>> 24)
    if (rest == 0) store<u32>(target, colour)
    else if (rest < 255) store<u32>(target, colour + scaled(load<u32>(target), rest))
    source += 4
    target += 4
  }
}

/** By so many parts of 255, rounded. Two of the four bytes are counted at once. */
@inline function scaled(colour: u32, parts: u32): u32 {
  return divided((colour & 0x00ff00ff) * parts) | (divided(((colour >>> 8) & 0x00ff00ff) * parts) << 8)
}

@inline function divided(products: u32): u32 {
  const rounded = products + 0x00800080
  return ((rounded + ((rounded >>> 8) & 0x00ff00ff)) >>> 8) & 0x00ff00ff
}
