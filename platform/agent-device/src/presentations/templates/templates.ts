import path from 'node:path'
import type { DeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import { errorTrace } from '../../error-trace.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { Store } from '../../storage/store.ts'
import type { DeviceLog } from '../../surroundings.ts'
import {
  createTemplateFiles,
  type KnownTemplate,
  OUR_TEMPLATES,
  shippedPresentations,
  type TemplateFiles,
} from '../template-files.ts'
import { createPictureAddresses } from './picture-addresses.ts'
import { createShippedPictures } from './shipped-pictures.ts'
import { referenceTo } from './template-answers.ts'
import { createTemplateFolders, TEMPLATE_FILE } from './template-folders.ts'
import { templateHandlers } from './template-handlers.ts'
import { createTemplateImports, TEMPLATE_FORMAT } from './template-imports.ts'
import { inProcessOf, type TakeTemplateStep } from './template-process.ts'
import { createTemplateStore, type UsableTemplate } from './template-store.ts'

/** Templates for presentations: those that come with the application, and those that the user makes of their own files. */
export interface Templates {
  handlers: DeviceHandlers
  files: TemplateFiles
  /** Goes on with what the last process was at. */
  begin(): void
  isBusy(): boolean
  close(): Promise<void>
}

export interface TemplatesDependencies {
  /** The device's own. */
  program: string
  ownFolder: string
  store: Store
  /** Whom the device works for. */
  principal(): string
  decks: DeckDrawer
  log: DeviceLog
  /** How templates are made, and how long that may take. */
  takeStep?: TakeTemplateStep
  deadlineMs?: number
}

export function createTemplates(dependencies: TemplatesDependencies): Templates {
  const { program, ownFolder, principal, decks, log, takeStep = inProcessOf(program), deadlineMs } = dependencies
  const store = createTemplateStore(dependencies.store, principal)
  const folders = createTemplateFolders(ownFolder)
  const imports = createTemplateImports({ takeStep, store, folders, log, deadlineMs })

  const known = (template: UsableTemplate): KnownTemplate => ({
    reference: referenceTo(template),
    name: template.name,
    file: path.join(folders.versionOf(template.id, template.version), TEMPLATE_FILE),
  })
  const files = createTemplateFiles(shippedPresentations(program), {
    list: () => store.templates().filter(isUsable).map(known),
    fileOf({ template_id: id, version, sha256 }) {
      const [template, kept] = [store.template(id), store.version(id, version)]
      return template && kept?.sha256 === sha256 && isUsable(kept) ? known({ ...template, ...kept }) : undefined
    },
  })

  return {
    files,
    handlers: templateHandlers({
      store,
      folders,
      imports,
      addresses: createPictureAddresses(),
      shippedPictures: createShippedPictures(decks, (error) => log.warn('template_not_drawn', errorTrace(error))),
      shipped: () => {
        const all = files.list()
        return OUR_TEMPLATES.flatMap(({ id, names }) => {
          const template = all.find(({ reference }) => reference.template_id === id)
          return template ? { ...template, names } : []
        })
      },
    }),
    begin: imports.begin,
    isBusy: imports.isBusy,
    close: imports.close,
  }
}

/** An earlier format has to be converted first. */
function isUsable({ format }: Pick<UsableTemplate, 'format'>): boolean {
  return format === TEMPLATE_FORMAT
}
