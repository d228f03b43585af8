import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { KeyValueRow, StructuredBlock, StructuredValue, ToolResultBlock } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipWithMore } from '../values/clipping.ts'
import { MAX_DEPTH, parseRecordText } from '../values/json.ts'
import { spacedKey } from '../values/names.ts'
import { dataRecord, firstRawText, firstTrimmedText, looseScalarText } from '../values/readers.ts'
import { commonRow, rowBlocks } from '../values/tones-and-rows.ts'

const MAX_ITEMS = 40
const MAX_ROWS = 60
const MAX_NODES = 2000

/** Any of these makes of an object a report, which is worth reading as one. */
const REPORT_KEYS = [
  'finalSummary',
  'summary',
  'evidence',
  'artifactLinks',
  'artifacts',
  'artifactIndex',
  'risks',
  'blockingIssues',
  'importantRecommendations',
  'minorOptimizations',
  'verificationNotes',
  'qualityGate',
  'gate',
  'missingWork',
  'testResults',
  'riskAssessment',
  'handoffTarget',
  'nextSteps',
]

/** A value as a tree that can be drawn. What is too much for it is counted. */
export function structuredValue(value: unknown): StructuredValue {
  let room = MAX_NODES

  /** As many as there is room for, so far down. */
  function build<Member, Node>(
    members: readonly Member[],
    max: number,
    depth: number,
    toNode: (member: Member) => Node,
  ) {
    const nodes: Node[] = []
    for (const member of depth < MAX_DEPTH ? members.slice(0, max) : []) {
      if (room === 0) break
      room -= 1
      nodes.push(toNode(member))
    }
    return { nodes, ...(nodes.length < members.length && { omittedCount: members.length - nodes.length }) }
  }

  function treeOf(branch: unknown, depth: number): StructuredValue {
    if (Array.isArray(branch)) {
      const { nodes: items, ...omitted } = build(branch, MAX_ITEMS, depth, (item: unknown) => treeOf(item, depth + 1))
      return { kind: 'array', items, ...omitted }
    }
    if (isJsonObject(branch)) {
      const members = Object.entries(branch).filter(([, member]) => member !== undefined)
      const { nodes: rows, ...omitted } = build(members, MAX_ROWS, depth, ([key, member]) => ({
        key,
        label: spacedKey(key),
        value: treeOf(member, depth + 1),
      }))
      return { kind: 'record', rows, ...omitted }
    }
    return { kind: 'scalar', value: clipWithMore(looseScalarText(branch)), valueType: typeOf(branch) }
  }

  return treeOf(value, 0)
}

/** A report that stands in a text, below some rows. Nothing when the text is no report. */
export function structuredReportBlocks(text: string, ...rows: Array<KeyValueRow | undefined>): ToolResultBlock[] {
  const report = parseStructuredReport(stripLineNumbers(text))
  if (!report || !isStructuredReport(report)) return []
  const block: StructuredBlock = { kind: 'structured', value: structuredValue(report) }
  return [...rowBlocks(...rows), block]
}

/** The report that a tool has read from a file. */
export function readResultReportBlocks({ arguments: args }: ToolCallView, value: unknown): ToolResultBlock[] {
  const read = dataRecord(value) ?? {}
  const content = firstRawText(read.content, read.text, read.file_content, read.fileContent, read.output, value)
  const path = firstTrimmedText(read.path, read.file_path, read.filename, args?.path, args?.file_path)
  return structuredReportBlocks(content, commonRow('path', 'path', path))
}

function isStructuredReport(record: JsonObject): boolean {
  return REPORT_KEYS.some((key) => Object.hasOwn(record, key))
}

/** An object in JSON that is the whole text, or the only block of code in it. */
function parseStructuredReport(text: string): JsonObject | undefined {
  const whole = text.trim()
  const [, fenced = whole] = /^```(?:json)?([^]*)```$/i.exec(whole) ?? []
  return parseRecordText(fenced)
}

/** Takes away the numbers that some tools write before each line. */
function stripLineNumbers(text: string): string {
  const lines = text.split(/\r?\n/)
  const numbered = lines.filter((line) => LINE_NUMBER.test(line)).length
  if (numbered < Math.max(2, Math.ceil(lines.length / 2))) return text
  return lines.map((line) => line.replace(LINE_NUMBER, '')).join('\n')
}

const LINE_NUMBER = /^ *\d+ *[|:]\s?/

function typeOf(value: unknown): 'empty' | 'number' | 'boolean' | 'string' {
  if (value === undefined || value === null) return 'empty'
  return typeof value === 'number' || typeof value === 'boolean' ? (typeof value as 'number' | 'boolean') : 'string'
}
