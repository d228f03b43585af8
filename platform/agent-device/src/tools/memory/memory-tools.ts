import { createHash } from 'node:crypto'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import type {
  DocumentContentRef,
  MemoryApprovalDocument,
  UserMemoryDocument,
} from '@quillstead/types/interaction-documents'
import { Type } from '@sinclair/typebox'
import { type Experiences, isFact, MAX_COMPARED } from '../../learning/experiences.ts'
import type { Experience, LearningStore } from '../../learning/learning-store.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type ToolSource } from '../../tool-contract/tool.ts'
import type { Leave } from '../../tool-contract/leave.ts'

const MAX_BYTES = 2000
const MAX_RESULTS = 20

/**
 * What the agent is told to remember, it knows in later conversations. The user agrees to each fact: a page that the
 * agent reads must not plant one.
 */
export function createMemoryTools(learning: LearningStore, experiences: Experiences): ToolSource {
  const rememberTool = defineTool({
    key: 'user_memory.remember@2',
    name: 'user_memory_remember',
    description: 'Remembers for later conversations what the user tells you to. The same key replaces it.',
    parameters: Type.Object(
      {
        fact_key: Type.String({ pattern: '^[a-z][a-z0-9_.-]{1,63}$' }),
        content: Type.String(),
      },
      { additionalProperties: false },
    ),
    leave: (fact) => leaveFor(usable(fact)),
    run: (fact) => usable(fact),
    tell: () => 'You will know this in later conversations.',
    commit: ({ fact_key: key, content }, { runId }) => learning.remember({ key, content, runId }),
  })

  function stillKnown(results: readonly SearchResult[]): Experience[] {
    const found = new Set(results.map((result) => JSON.stringify(result)))
    return learning.known(MAX_COMPARED).filter((experience) => found.has(JSON.stringify(resultOf(experience))))
  }

  const searchTool = defineTool({
    key: 'memory.search@1',
    name: 'memory_search',
    description: 'Finds what you remember and have learned. Without words you get the newest.',
    parameters: Type.Object({ query: Type.Optional(Type.String()) }),
    run: ({ query = '' }) => ({ results: experiences.search(query, MAX_RESULTS).map(resultOf) }),
    // What was stopped since is told to no model again.
    tell: ({ results }) => JSON.stringify({ results: stillKnown(results).map(resultOf) }),
    commit: ({ results }, { runId }) => experiences.noteSearch(runId, stillKnown(results)),
  })

  return {
    // Whoever writes by a messenger learns nothing of this.
    tools({ isSubAgent, isUnattended, isForMessenger, isNarrow }) {
      if (isSubAgent || isUnattended) return []
      const isNothingKnown = isNarrow && learning.known(1).length === 0
      return isForMessenger || isNothingKnown ? [rememberTool] : [rememberTool, searchTool]
    },
    reminder: ({ conversationId, isSubAgent, isForMessenger }) =>
      isSubAgent || isForMessenger ? null : experiences.facts(conversationId),
  }
}

interface SearchResult {
  title: string
  content: string
}

function resultOf(experience: Experience): SearchResult {
  const { claim, outcome } = experience.words
  return isFact(experience) ? { title: experience.fact_key!, content: claim } : { title: claim, content: outcome }
}

interface Fact {
  fact_key: string
  content: string
}

function usable(fact: Fact): Fact {
  if (fact.content.trim() === '') throw new ToolFailure('There is nothing to remember')
  if (Buffer.byteLength(fact.content) > MAX_BYTES) throw new ToolFailure(`Say it in ${MAX_BYTES} bytes at most`)
  return fact
}

function leaveFor(fact: Fact): Leave {
  return {
    reach: 'outside',
    title: 'Remember this?',
    description: fact.content,
    effect: 'Known in all later conversations',
    document: (request) => approvalOf(fact, documentRefOf(request)),
  }
}

/** Pages show only what stands in here, and refuse whatever isn't of this form to the letter. */
function approvalOf({ fact_key, content }: Fact, request: DocumentContentRef): ApprovalPart {
  const document: UserMemoryDocument = {
    schema: 'quillstead.user-memory.approval.v1',
    scope: 'account',
    fact_key,
    content,
    request,
  }
  const text = JSON.stringify(document)
  return {
    schema: 'quillstead.tool.approval.prompt.v4',
    capability_detail: {
      media_type: 'application/vnd.quillstead.user-memory-approval+json',
      content_text: null,
      byte_length: Buffer.byteLength(text),
      sha256: createHash('sha256').update(text).digest('hex'),
      content_json: document,
    },
    request,
  }
}

type ApprovalPart = Pick<MemoryApprovalDocument, 'schema' | 'capability_detail' | 'request'>

function documentRefOf({ contentId, mediaType, byteLength, sha256 }: ContentRef): DocumentContentRef {
  return {
    content_id: contentId!.value,
    media_type: mediaType,
    byte_length: Number(byteLength),
    sha256: Buffer.from(sha256!.value).toString('hex'),
  }
}
