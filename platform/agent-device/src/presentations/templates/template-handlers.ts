/*
 * Answers what pages ask about presentation templates: listing, previews, imports, upgrades and
 * pictures. A request comes as the name of an operation and JSON; it is looked up in one table,
 * run, and answered as a JSON record or as a refusal. Operations refuse by throwing, from however
 * deep, and the entry point turns just that kind of error into an answer. The store holds what is
 * known of templates and attempts, the folders hold their files, and the imports do the work, so a
 * new import passes through all three in a fixed order.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type {
  TemplateListRecord,
  TemplateOperation,
  TemplateRecords,
  TemplateRefusal,
  TemplateRequest,
} from '@quillstead/types/presentation-template-records'
import { type PresentationTemplateRef, parsePresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import { canRetry, compilationOf, type ShippedTemplate, templateAnswers } from './template-answers.ts'
import type { TemplateAnswersDependencies } from './template-answers.ts'
import { TEMPLATE_FILE } from './template-folders.ts'
import type { TemplateImports } from './template-imports.ts'
import type { NamedImport, TemplateStore } from './template-store.ts'

/**
 * The records only read the progress of imports; the handlers also start, cancel and retry them,
 * hence the wider type.
 */
export interface TemplateHandlerDependencies extends TemplateAnswersDependencies {
  store: TemplateStore
  imports: TemplateImports
  shipped(): ShippedTemplate[]
}

/** What pages do with templates for presentations. */
export function templateHandlers(dependencies: TemplateHandlerDependencies): DeviceHandlers {
  const { store, folders, imports, addresses, shipped } = dependencies

  // A missing or non-text id is an incomplete request, while an id that the store doesn't have is
  // an unknown template.
  function knownImport({ job_id }: Asked): NamedImport {
    return store.import(textIn(job_id)) ?? refuse('template_unknown')
  }

  function retry(attempt: NamedImport): NamedImport {
    // Whoever asks again, since the first answer got lost, gets the same one.
    return canRetry(attempt) ? imports.retry(attempt) : attempt
  }

  // Uploads and upgrades both begin here. The key makes asking twice harmless: a known one answers
  // its attempt and copies nothing. A new upload gets a fresh template id, while an upgrade passes
  // the id of the template that it continues.
  async function beginImport(key: string, name: string, file: string, template: string = randomUUID()) {
    const known = store.importByKey(key)
    if (known) return known
    // The copy comes before the record, so that an attempt in the store has its file. If copying
    // fails, no attempt is added, and the same key can be tried again.
    await folders.bring(template, file)
    const attempt = store.addImport(key, { id: template, name })
    // The same file may have come twice at once; the folder of one of them goes with the next start.
    if (attempt.template === template) imports.start(attempt)
    return attempt
  }

  const operations: { [Name in TemplateOperation]: (asked: Asked, request: TemplateRequest) => Answer<Name> } = {
    list({ scope, q }, request) {
      const answer = templateAnswers(dependencies, request)
      // A missing or blank search becomes '', which every name includes, so nothing is filtered
      // out. ' INK ' becomes 'ink' and finds Ink. Names are compared in the reader's language.
      const wanted = typeof q === 'string' ? q.trim().toLocaleLowerCase() : ''
      // Any scope but 'public' and 'private' lists both kinds, the user's first.
      const ofUser = scope === 'public' ? [] : store.templates().map(answer.ofUser)
      const ours = scope === 'private' ? [] : shipped().map(answer.shipped)
      return listOf([...ofUser, ...ours].filter(({ name }) => name.toLocaleLowerCase().includes(wanted)))
    },

    inspect({ template_id, version, sha256 }, request) {
      const answer = templateAnswers(dependencies, request)
      // The version may come as text, so '3' is made into 3 before the reference is parsed.
      const reference = referenceIn({ template_id, version: Number(version), sha256 })
      const ours = shipped().find((one) => one.reference.template_id === reference.template_id)
      // An earlier version of ours has the same name.
      if (ours) return { ...answer.shipped(ours), template_ref: reference }
      const [template, kept] = [
        store.template(reference.template_id),
        store.version(reference.template_id, reference.version),
      ]
      // The digest has to match as well: the right id and version with other contents count as
      // unknown.
      if (!template || kept?.sha256 !== reference.sha256) return refuse('template_unknown')
      // The version that was asked for is spread last, so its fields win over those of the
      // template.
      return answer.ofUser({ ...template, ...kept })
    },

    preview({ template_id }, request) {
      const id = textIn(template_id)
      const answer = templateAnswers(dependencies, request)
      const ours = shipped().find(({ reference }) => reference.template_id === id)
      if (ours) return answer.previewOfShipped(ours)
      // An attempt that hasn't succeeded goes before the stored template. During an upgrade, and
      // after one that failed or was cancelled, the preview therefore shows the attempt and not
      // the version that is still usable.
      const attempt = store.importOf(id)
      if (attempt && attempt.status !== 'succeeded') return answer.previewOfImport(attempt)
      const template = store.templates().find((one) => one.id === id)
      return template ? answer.previewOfUser(template) : refuse('template_unknown')
    },

    async import(_, request) {
      const { upload } = request
      if (!upload) return refuse('incomplete_request')
      const attempt = await beginImport(upload.idempotencyKey, upload.name, upload.file)
      return templateAnswers(dependencies, request).import(attempt)
    },

    async upgrade(asked, request) {
      const { template_id: id, version } = referenceIn(asked)
      const template = store.template(id)
      if (!template || !store.version(id, version)) return refuse('template_unknown')
      const file = path.join(folders.versionOf(id, version), TEMPLATE_FILE)
      // The key is made of the id and version, so upgrading the same version again answers the
      // attempt that there is. The file of that version is copied as the new upload.
      const attempt = await beginImport(`upgrade ${id} ${version}`, template.name, file, id)
      return templateAnswers(dependencies, request).import(attempt)
    },

    imports: (_, request) => listOf(store.imports().map(templateAnswers(dependencies, request).import)),
    importStatus: (asked, request) => templateAnswers(dependencies, request).import(knownImport(asked)),

    cancelImport(asked, request) {
      const attempt = knownImport(asked)
      // Cancelling something that has ended changes nothing and answers how it ended.
      const isUnderWay = attempt.status === 'pending' || attempt.status === 'running'
      if (isUnderWay) imports.cancel(attempt)
      // Read again, since the attempt above was fetched before the cancelling.
      return templateAnswers(dependencies, request).import(knownImport(asked))
    },

    retryImport: (asked, request) => templateAnswers(dependencies, request).import(retry(knownImport(asked))),

    retryCompilation({ template_ref, generation }) {
      const attempt = store.importOf(referenceIn(template_ref).template_id) ?? refuse('template_unknown')
      // A page that names another generation has seen an older state, so it gets the present one
      // and starts nothing. With the attempt at 2, a retry for 1 is such a case.
      return compilationOf(attempt.generation === generation ? retry(attempt) : attempt)
    },

    findPicture: ({ name }) => ({ file: addresses.fileOf(textIn(name)) }),
  }

  return {
    async askTemplates({ operation, requestJson }) {
      // Only own keys count, so that an inherited name such as 'toString' isn't taken for an
      // operation.
      if (!Object.hasOwn(operations, operation)) {
        throw new DeviceFailure('INVALID_REQUEST', 'Templates have no such operation')
      }
      const request = JSON.parse(requestJson) as TemplateRequest
      try {
        // Awaited inside the try, so that refusals from asynchronous operations are caught like
        // those thrown at once.
        const record = await operations[operation as TemplateOperation](request.asked ?? {}, request)
        return { answer: { case: 'recordJson', value: JSON.stringify(record) } }
      } catch (error) {
        // Anything but a refusal is a real failure and goes on to the caller.
        if (!(error instanceof TemplateFailure)) throw error
        return { answer: { case: 'refusal', value: error.refusal } }
      }
    },
  }
}

type Asked = Record<string, unknown>
type Answer<Name extends TemplateOperation> = TemplateRecords[Name] | Promise<TemplateRecords[Name]>

class TemplateFailure extends Error {
  readonly refusal: TemplateRefusal

  constructor(refusal: TemplateRefusal) {
    super(refusal)
    this.refusal = refusal
  }
}

/**
 * It never returns, so it can stand after `??` or in a conditional and leave the type of the other
 * side.
 */
function refuse(refusal: TemplateRefusal): never {
  throw new TemplateFailure(refusal)
}

function textIn(value: unknown): string {
  return typeof value === 'string' ? value : refuse('incomplete_request')
}

function referenceIn(value: unknown): PresentationTemplateRef {
  try {
    // The refusal thrown here lands in the catch below, which gives the same one, so a reference
    // that is absent and one that can't be parsed are answered alike.
    return parsePresentationTemplateRef(value) ?? refuse('incomplete_request')
  } catch {
    return refuse('incomplete_request')
  }
}

/**
 * Lists come whole, so there is never a next page.
 */
function listOf<Item>(items: Item[]): TemplateListRecord<Item> {
  return { items, next_cursor: null }
}
