/*
 * Turns a kind of lent resource into translated words: its name, and a sentence on what may be
 * done with it. Both functions read one table, and the granted operations decide which of two
 * sentences a kind gets.
 */
import {
  DeviceResourceKind as Kind,
  DeviceResourceOperation as Operation,
} from '@quillstead/agent-protocol/hosted_device_resource'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'
import type { DeviceResourceReview } from '../hosted/lending/local-device-resources.ts'

interface KindWords {
  name: MessageKey
  /** What may be done at least. */
  access: MessageKey
  /**
   * The stronger operation of this kind. When it is granted, its sentence replaces the one above;
   * the two are not joined.
   */
  more: { operation: Operation; access: MessageKey }
}

const WORDS: Partial<Record<Kind, KindWords>> = {
  [Kind.FILE]: {
    name: 'sharedProject.resourceFile',
    access: 'sharedProject.resourceFileAccess',
    more: { operation: Operation.WRITE, access: 'sharedProject.resourceFileWriteAccess' },
  },
  [Kind.DIRECTORY]: {
    name: 'sharedProject.resourceDirectory',
    access: 'sharedProject.resourceDirectoryAccess',
    more: { operation: Operation.WRITE, access: 'sharedProject.resourceDirectoryWriteAccess' },
  },
  [Kind.BROWSER_PROFILE]: {
    name: 'sharedProject.resourceBrowserProfile',
    access: 'sharedProject.resourceBrowserObserve',
    more: { operation: Operation.CONTROL_BROWSER, access: 'sharedProject.resourceBrowserControl' },
  },
  [Kind.DESKTOP]: {
    name: 'sharedProject.resourceDesktop',
    access: 'sharedProject.resourceScreenObserve',
    more: { operation: Operation.CONTROL_DESKTOP, access: 'sharedProject.resourceScreenControl' },
  },
}

/** Empty for a kind that only newer devices lend. */
export function resourceKindName(kind: Kind): string {
  const name = WORDS[kind]?.name
  return name ? translate(name) : ''
}

/** What the project may do with something that is lent to it. */
export function resourcePermissionText({ kind, facts }: Pick<DeviceResourceReview, 'kind' | 'facts'>): string {
  // Needs a kind that has an entry in the table: for another one, taking undefined apart throws,
  // whereas the name lookup gives an empty string.
  const { access, more } = WORDS[kind]!
  // A directory with WRITE among its operations gives resourceDirectoryWriteAccess, without it
  // resourceDirectoryAccess.
  return translate(facts.operations.includes(more.operation) ? more.access : access)
}
