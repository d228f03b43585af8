import type { DescEnum, DescField, DescFile, DescMessage, DescService } from '@bufbuild/protobuf'
import {
  createEcmaScriptPlugin,
  runNodeJs,
  type GeneratedFile,
  type Printable,
  type Schema,
} from '@bufbuild/protoplugin'

/**
 * A plug-in of `buf`: makes of schemas the code that calls `packages/agent-protocol/src/descriptors.ts`. The types to it
 * come from the library's own plug-in.
 */
runNodeJs(
  createEcmaScriptPlugin({ name: 'protocol-code', version: 'v1', generateTs: refuseTypes, generateJs: generate }),
)

const PROTOCOL = '@quillstead/agent-protocol'

function refuseTypes(): never {
  throw new Error('This plug-in makes no types')
}

function generate(schema: Schema): void {
  for (const file of schema.files) {
    const output = schema.generateFile(`${file.name}_pb.js`)
    output.preamble(file)
    for (const type of schema.typesInFile(file)) {
      if (type.kind === 'message') printMessage(output, type)
      else if (type.kind === 'enum') printEnum(output, type)
      else if (type.kind === 'service') printService(output, type)
      else throw new Error(`${file.name} has an extension, which the descriptors don't know`)
    }
    printFile(output, file)
  }
}

function printMessage(output: GeneratedFile, message: DescMessage): void {
  const members = message.members.map((member) =>
    member.kind === 'field'
      ? sketchOf(output, member)
      : output.array([output.string(member.name), output.array(member.fields.map((field) => sketchOf(output, field)))]),
  )
  printDescriptor(output, message, 'message', [output.string(message.typeName), later(output.array(members))])
}

function sketchOf(output: GeneratedFile, field: DescField): Printable {
  const type = field.message ?? field.enum
  const sketch: Printable[] = [output.string(field.name), field.number, type ? nameOf(output, type) : field.scalar!]
  if (field.fieldKind === 'list') sketch.push(output.string('repeated'))
  else if (field.fieldKind === 'map') sketch.push(field.mapKey)
  else if (field.proto.proto3Optional) sketch.push(output.string('optional'))
  return output.array(sketch)
}

function printEnum(output: GeneratedFile, type: DescEnum): void {
  const [first] = type.values
  const prefix = first!.name.slice(0, first!.name.length - first!.localName.length)
  const names = Object.fromEntries(
    type.values.flatMap(({ localName, number }) => [
      [localName, number],
      [number, localName],
    ]),
  )
  const { name } = output.importShape(type)
  output.print(output.export('const', name), ' = ', JSON.stringify(names))
  printDescriptor(output, type, 'enumeration', [output.string(type.typeName), output.string(prefix), name])
}

function printService(output: GeneratedFile, service: DescService): void {
  const methods = service.methods.map(({ name, methodKind, input, output: answer }) =>
    output.array([output.string(name), output.string(methodKind), nameOf(output, input), nameOf(output, answer)]),
  )
  printDescriptor(output, service, 'service', [output.string(service.typeName), later(output.array(methods))])
}

function printFile(output: GeneratedFile, file: DescFile): void {
  const lists = (['enums', 'messages', 'services'] as const).map((kind) => [
    `${kind}: `,
    output.array(file[kind].map((type) => nameOf(output, type))),
    ', ',
  ])
  printDescriptor(output, file, 'file', [output.string(file.name), later(['({ ', ...lists, '})'])])
}

type Described = DescMessage | DescEnum | DescService | DescFile

function printDescriptor(output: GeneratedFile, type: Described, maker: string, args: Printable[]): void {
  const make = output.import(maker, `${PROTOCOL}/descriptors`)
  const list = args.flatMap((arg, index) => (index === 0 ? [arg] : [', ', arg]))
  output.print(output.export('const', output.importSchema(type).name), ' = /*@__PURE__*/ ', make, '(', list, ')')
}

function nameOf(output: GeneratedFile, type: Described): Printable {
  const isTimestamp = type.kind === 'message' && type.typeName === 'google.protobuf.Timestamp'
  return isTimestamp ? output.import('TimestampSchema', `${PROTOCOL}/timestamp`) : output.importSchema(type)
}

function later(value: Printable): Printable {
  return ['() => ', value]
}
