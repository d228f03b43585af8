/** A message without the marks of its schema, as pages get it. */
export type PlainMessage<Value> = Value extends Uint8Array
  ? Uint8Array
  : Value extends (infer Item)[]
    ? PlainMessage<Item>[]
    : Value extends object
      ? { [Field in keyof Value as Field extends '$typeName' | '$unknown' ? never : Field]: PlainMessage<Value[Field]> }
      : Value
