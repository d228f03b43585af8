import { DefaultDeserializer, DefaultSerializer } from 'node:v8'

/**
 * A value as it arrives on the other side of the bridge: a structured clone in which each view has a buffer of exactly
 * its own bytes. Throws for what can't cross, functions for example.
 */
export function crossBridge(value: unknown): unknown {
  const writer = new DefaultSerializer()
  writer.writeHeader()
  writer.writeValue(value)
  const reader = new PageValueReader(writer.releaseBuffer())
  reader.readHeader()
  return reader.readValue()
}

/** Node's reader hands every view to this method, as a window into one shared buffer. */
const nodeReader = DefaultDeserializer.prototype as unknown as { _readHostObject(): NodeJS.ArrayBufferView }

class PageValueReader extends DefaultDeserializer {
  _readHostObject(): NodeJS.ArrayBufferView {
    const view = nodeReader._readHostObject.call(this)
    const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength).slice()
    if (Buffer.isBuffer(view) || view instanceof Uint8Array) return bytes
    if (view instanceof DataView) return new DataView(bytes.buffer)
    const View = view.constructor as new (buffer: ArrayBuffer) => NodeJS.ArrayBufferView
    return new View(bytes.buffer)
  }
}
