import { createValueCodec } from '@quillstead/window-host/in-page/value-codec'

/** A value as it arrives on the other side of the bridge. Throws for what can't cross, functions for example. */
export function crossBridge<Value>(value: Value): Value {
  return codec.parse(codec.stringify(value)) as Value
}

const codec = createValueCodec({
  encode: (bytes) => Buffer.from(bytes).toString('base64'),
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
})
