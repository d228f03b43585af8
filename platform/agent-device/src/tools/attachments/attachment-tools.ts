import type { AttachmentRef } from '@quillstead/agent-protocol/conversation_records'
import { Type } from '@sinclair/typebox'
import { documentKindOf } from '../../attachments/document.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { pagesToShow, showPages, tellPages } from '../../files/scanned-pages.ts'
import { linesOf, partOf, tellPart, textIn } from '../../files/text-file.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type ToolCall, type ToolSource } from '../../tool-contract/tool.ts'
import { leaveToWrite, locate, placeToWrite } from '../../tool-contract/workplace.ts'
import { createLineSearch, SEARCH_PARAMETERS, tellMatches } from '../files/line-search.ts'
import { replaceFile } from '../files/replace-file.ts'

const ATTACHMENT = 'attachment:'

/** Lets the agent look into what was attached with this message. */
export function noteAttachments(
  journal: RunJournal,
  conversationId: string,
  seq: number,
  ids: readonly string[],
): void {
  const known = journal.kept(conversationId)
  // Each place where it was attached, since the message there may be taken back.
  for (const name of ids.map((id) => `${ATTACHMENT}${id}:${seq}`)) {
    if (!known.has(name)) journal.keep(conversationId, name, '')
  }
}

/** Only what belongs to the conversation is found. Sub-agents find what their conversation has, too. */
export function findAttachment(journal: RunJournal, id: string, { conversationId, runId }: ToolCall): AttachmentRef {
  const prefix = `${ATTACHMENT}${id}:`
  for (const name of journal.kept(conversationId).keys()) {
    const message = name.startsWith(prefix) ? journal.messageAt(runId, Number(name.slice(prefix.length))) : undefined
    const found = message?.attachments.find(({ contentRef }) => contentRef?.contentId?.value === id)
    if (found) return found
  }
  throw new ToolFailure('Nothing with this id is attached to the conversation')
}

/** For what people attach and a message can't hold. */
export function createAttachmentTools(
  journal: RunJournal,
  texts: KeptTexts,
  contents: Pick<ContentStore, 'byId' | 'read'>,
): ToolSource {
  const find = (id: string, call: ToolCall): AttachmentRef => findAttachment(journal, id, call)

  async function textOf({ contentRef, displayName }: AttachmentRef, signal: AbortSignal): Promise<string> {
    const bytes = Buffer.from(journal.load(contentRef!))
    const kind = documentKindOf(displayName, contentRef!.mediaType)
    const document = kind ? await texts.document(bytes, kind, signal) : { text: textIn(bytes) }
    if ('error' in document) throw new ToolFailure(`${displayName}: ${document.error}`)
    if (document.text === null) throw new ToolFailure(`${displayName} is no text`)
    return document.text
  }

  const attachment_id = Type.String({ minLength: 1 })

  const readTool = defineTool({
    key: 'conversation.attachment.read@1',
    name: 'conversation_attachment_read',
    description: 'Reads something that the user has attached, in parts. It tells line numbers as read_file does.',
    parameters: Type.Object({
      attachment_id,
      line_start: Type.Optional(Type.Integer({ minimum: 1 })),
      line_end: Type.Optional(Type.Integer({ minimum: 1 })),
    }),
    async run({ attachment_id: id, line_start, line_end }, _, call) {
      const attachment = find(id, call)
      const name = attachment.displayName
      const part = partOf(name, await textOf(attachment, call.signal), line_start, line_end)
      const isPdf = documentKindOf(name, attachment.contentRef!.mediaType) === 'pdf'
      const pages = isPdf ? pagesToShow(part.content) : []
      return { name, ...part, ...(pages.length > 0 && { scan: { content_id: id, pages } }) }
    },
    tell: ({ name, scan, ...part }) => tellPart(name, part) + tellPages(scan?.pages ?? []),
    pictures: async ({ scan }) =>
      scan ? showPages(await contents.read(contents.byId(scan.content_id)), scan.pages, texts) : [],
  })

  const searchTool = defineTool({
    key: 'conversation.attachment.search@1',
    name: 'conversation_attachment_search',
    description: 'Searches something that the user has attached, line by line.',
    parameters: Type.Object({ attachment_id, ...SEARCH_PARAMETERS }),
    async run({ attachment_id: id, pattern, ignore_case, context_lines }, _, call) {
      const attachment = find(id, call)
      const lineSearch = createLineSearch(pattern, { ignoreCase: ignore_case, context: context_lines })
      const text = { shown: attachment.displayName, lines: linesOf(await textOf(attachment, call.signal)) }
      lineSearch.search([text])
      return lineSearch.found()
    },
    tell: tellMatches,
  })

  const importTool = defineTool({
    key: 'device.workspace.file.import@1',
    name: 'import_workspace_file',
    description: 'Puts something that the user has attached into the workspace folder, as a file.',
    parameters: Type.Object({ attachment_id, path: Type.String({ minLength: 1 }) }),
    leave: async ({ path }, workplace) => leaveToWrite(await locate(path, workplace)),
    async run({ attachment_id: id, path }, workplace, call) {
      const { contentRef } = find(id, call)
      const place = await placeToWrite(path, workplace, call.isAllowed)
      return replaceFile(place, journal.load(contentRef!), workplace)
    },
  })

  return {
    tools({ conversationId, folder, isNarrow }) {
      const hasAttachments = () =>
        journal
          .kept(conversationId)
          .keys()
          .some((name) => name.startsWith(ATTACHMENT))
      if (isNarrow && !hasAttachments()) return []
      return folder === null ? [readTool, searchTool] : [readTool, searchTool, importTool]
    },
  }
}
