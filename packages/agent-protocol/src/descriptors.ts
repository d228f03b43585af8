// Only types: in built programs the library itself needs these descriptors, so this comes before all of it.
import type {
  DescEnum,
  DescField,
  DescFile,
  DescMessage,
  DescMethod,
  DescOneof,
  DescService,
  ScalarType,
} from '@bufbuild/protobuf'

/**
 * Descriptors of what the schemas hold, as the library wants them; the code that the build makes of the schemas calls
 * these functions. A descriptor reads what it holds when that is first used. A process needs few of the many messages,
 * and the library's own code reads them all as it is loaded, which was a quarter of the start of the agent's device.
 *
 * The schemas are those of proto3, and without options. What only the library's tools for schemas read is missing.
 */

/** A field of a message, or a choice between some. */
export type MemberSketch = FieldSketch | readonly [choice: string, fields: readonly FieldSketch[]]

export type FieldSketch = readonly [name: string, number: number, type: FieldType, occurs?: Occurrence]
type FieldType = ScalarType | DescMessage | DescEnum
/** In a map it is the type of the keys. */
type Occurrence = 'optional' | 'repeated' | ScalarType

export type MethodSketch = readonly [
  name: string,
  kind: DescMethod['methodKind'],
  input: DescMessage,
  output: DescMessage,
]

/** Sketches are asked for late, so messages may name each other in any order. */
export function message(typeName: string, sketch: () => readonly MemberSketch[]): DescMessage {
  return new LazyMessage(typeName, sketch) as unknown as DescMessage
}

/** `names` is the enumeration itself, which leads both ways. In the schemas its names begin with the prefix. */
export function enumeration(typeName: string, prefix: string, names: Record<string, string | number>): DescEnum {
  return new LazyEnum(typeName, prefix, names) as unknown as DescEnum
}

export function service(typeName: string, sketch: () => readonly MethodSketch[]): DescService {
  return new LazyService(typeName, sketch) as unknown as DescService
}

/** For whoever looks through all schemas. No message leads there, so bundles hold only the messages that they use. */
export function file(name: string, contents: () => Pick<DescFile, 'enums' | 'messages' | 'services'>): DescFile {
  const descriptor = {
    kind: 'file',
    edition: PROTO3,
    name,
    get enums() {
      return contents().enums
    },
    get messages() {
      return contents().messages
    },
    get services() {
      return contents().services
    },
  }
  return descriptor as unknown as DescFile
}

const PROTO3 = 999
const ANY_FILE = file('', () => ({ enums: [], messages: [], services: [] }))

interface MessageParts extends Pick<DescMessage, 'field'> {
  fields: DescField[]
  oneofs: DescOneof[]
  members: (DescField | DescOneof)[]
}

class LazyMessage {
  readonly kind = 'message'
  readonly file = ANY_FILE
  readonly typeName: string
  private readonly sketch: () => readonly MemberSketch[]
  private parts: MessageParts | undefined

  constructor(typeName: string, sketch: () => readonly MemberSketch[]) {
    this.typeName = typeName
    this.sketch = sketch
  }

  get name() {
    return lastName(this.typeName)
  }
  get fields() {
    return this.read().fields
  }
  get field() {
    return this.read().field
  }
  get oneofs() {
    return this.read().oneofs
  }
  get members() {
    return this.read().members
  }

  toString() {
    return `message ${this.typeName}`
  }

  private read(): MessageParts {
    return (this.parts ??= readMembers(this as unknown as DescMessage, this.sketch()))
  }
}

function readMembers(parent: DescMessage, sketches: readonly MemberSketch[]): MessageParts {
  const parts: MessageParts = { fields: [], field: {}, oneofs: [], members: [] }

  function readField(sketch: FieldSketch, oneof?: DescOneof): DescField {
    const field = fieldOf(parent, sketch, oneof)
    parts.fields.push(field)
    parts.field[field.localName] = field
    return field
  }

  for (const sketch of sketches) {
    if (isField(sketch)) {
      parts.members.push(readField(sketch))
      continue
    }
    const [name, fields] = sketch
    const oneof = {
      kind: 'oneof',
      name,
      localName: propertyName(camelCase(name)),
      parent,
      fields: [] as DescField[],
      deprecated: false,
      toString: () => `oneof ${parent.typeName}.${name}`,
    } as unknown as DescOneof
    for (const field of fields) oneof.fields.push(readField(field, oneof))
    parts.oneofs.push(oneof)
    parts.members.push(oneof)
  }
  return parts
}

function isField(sketch: MemberSketch): sketch is FieldSketch {
  return typeof sketch[1] === 'number'
}

const STRING: ScalarType.STRING = 9
const BYTES: ScalarType.BYTES = 12
const EXPLICIT = 1
const IMPLICIT = 2

/** Each has all properties in the same order, which keeps reading them fast. */
function fieldOf(parent: DescMessage, [name, number, type, occurs]: FieldSketch, oneof?: DescOneof): DescField {
  const scalar = typeof type === 'number' ? type : undefined
  const [message, enumeration] = typeof type === 'number' ? [] : type.kind === 'message' ? [type] : [undefined, type]
  const kind = message ? 'message' : enumeration ? 'enum' : 'scalar'
  const isList = occurs === 'repeated'
  const mapKey = typeof occurs === 'number' ? occurs : undefined
  const isSingular = !isList && mapKey === undefined
  const jsonName = camelCase(name)
  const field = {
    kind: 'field',
    fieldKind: isList ? 'list' : isSingular ? kind : 'map',
    name,
    number,
    localName: oneof ? jsonName : propertyName(jsonName),
    jsonName,
    parent,
    oneof,
    scalar,
    message,
    enum: enumeration,
    presence: isSingular && (message || oneof || occurs) ? EXPLICIT : IMPLICIT,
    utf8Validation: true,
    listKind: isList ? kind : undefined,
    mapKind: mapKey === undefined ? undefined : kind,
    mapKey,
    packed: isList ? !message && scalar !== STRING && scalar !== BYTES : undefined,
    delimitedEncoding: message || mapKey !== undefined ? false : undefined,
    longAsString: false,
    getDefaultValue: isSingular ? noDefault : undefined,
    deprecated: false,
    toString: () => `field ${parent.typeName}.${name}`,
  }
  return field as unknown as DescField
}

function noDefault(): undefined {}

class LazyEnum {
  readonly kind = 'enum'
  readonly file = ANY_FILE
  readonly open = true
  readonly typeName: string
  private readonly prefix: string
  private readonly names: Record<string, string | number>
  private known: DescEnum['values'] | undefined

  constructor(typeName: string, prefix: string, names: Record<string, string | number>) {
    this.typeName = typeName
    this.prefix = prefix
    this.names = names
  }

  get name() {
    return lastName(this.typeName)
  }
  get values() {
    return (this.known ??= Object.entries(this.names)
      .filter((entry): entry is [string, number] => typeof entry[1] === 'number')
      .map(([localName, number]) => valueOf(this, this.prefix + localName, localName, number)))
  }
  get value() {
    return Object.fromEntries(this.values.map((value) => [value.number, value]))
  }

  toString() {
    return `enum ${this.typeName}`
  }
}

function valueOf(parent: LazyEnum, name: string, localName: string, number: number): DescEnum['values'][number] {
  const toString = () => `enum value ${parent.typeName}.${name}`
  const value = { kind: 'enum_value', name, localName, number, parent, deprecated: false, toString }
  return value as unknown as DescEnum['values'][number]
}

class LazyService {
  readonly kind = 'service'
  readonly file = ANY_FILE
  readonly typeName: string
  private readonly sketch: () => readonly MethodSketch[]
  private known: DescMethod[] | undefined

  constructor(typeName: string, sketch: () => readonly MethodSketch[]) {
    this.typeName = typeName
    this.sketch = sketch
  }

  get name() {
    return lastName(this.typeName)
  }
  get methods() {
    return (this.known ??= this.sketch().map((method) => methodOf(this, method)))
  }
  get method() {
    return Object.fromEntries(this.methods.map((method) => [method.localName, method]))
  }

  toString() {
    return `service ${this.typeName}`
  }
}

function methodOf(parent: LazyService, [name, methodKind, input, output]: MethodSketch): DescMethod {
  const method = {
    kind: 'rpc',
    name,
    localName: propertyName(name.charAt(0).toLowerCase() + name.slice(1)),
    parent,
    methodKind,
    input,
    output,
    idempotency: 0,
    deprecated: false,
    toString: () => `rpc ${parent.typeName}.${name}`,
  }
  return method as unknown as DescMethod
}

/** The library's own goes letter by letter, which took longer than all else here. */
function camelCase(name: string): string {
  return name.replace(/_+(.?)/g, (_, next: string) => next.toUpperCase())
}

/** Objects have some of their own. */
function propertyName(name: string): string {
  return /^(constructor|toString|toJSON|valueOf)$/.test(name) ? `${name}$` : name
}

function lastName(typeName: string): string {
  return typeName.slice(typeName.lastIndexOf('.') + 1)
}
