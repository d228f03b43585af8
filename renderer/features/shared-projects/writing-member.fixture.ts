/*
 * Mounts the shared projects page over a sample home and lets a test act on it as a member would:
 * press, write, read, lose the project and find it again. The page gets its connection from
 * acquire, which calls #connect, and its drafts from #openDrafts; the home and the conversations
 * last as long as the member, across pages and connections. #failure decides whether the service
 * and acquire answer or throw. Waiting goes through until, which plays the timers, so a test must
 * have fake ones in place.
 */
import 'fake-indexeddb/auto'
import { create } from '@bufbuild/protobuf'
import { EditorView } from '@codemirror/view'
import { HostedConversationSchema } from '@quillstead/agent-protocol/hosted_product_read'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { mount } from '@vue/test-utils'
import { vi } from 'vitest'
import { createDraftShelf } from './drafts/draft-shelf.ts'
import { createProjectDrafts } from './drafts/project-drafts.ts'
import type { CollaborationServiceClient } from './hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from './hosted/cloud/collaboration-service-error.ts'
import { connectionError } from './hosted/connection-error.ts'
import type { PickExport } from './hosted/files/project-export-writer.ts'
import { SharedWorkspaceFiles } from './hosted/files/shared-workspace-files.ts'
import { SampleHome } from './hosted/files/workspace-home.fixture.ts'
import type { SharedProjectConnection } from './hosted/session/shared-project-connection.ts'
import { projectEntry } from './project-entry.fixture.ts'
import SharedProjectsPage from './SharedProjectsPage.vue'
import { SampleConversations } from './workspace/conversation.fixture.ts'

/**
 * Kept as single objects, because #openPage compares the failure with the owner's by identity.
 */
const ABSENCES = {
  service: new CollaborationServiceError('unavailable', { status: 0 }),
  owner: connectionError('unavailable'),
  removal: new CollaborationServiceError('noAccess', { status: 403 }),
  end: new CollaborationServiceError('ended', { status: 404 }),
}
/** How a project goes away from its members. */
export type Absence = keyof typeof ABSENCES

const ACCOUNT = id(100).value
const CHAT = id(101).value
/**
 * With steps of 250 this allows about 80 rounds, 20,000 / 250, when the clock is played along with
 * the timers.
 */
const MAX_WAIT_MS = 20_000

/** Somebody before the screen of a shared project with one conversation. Timers have to be played. */
export class WritingMember {
  readonly home: SampleHome
  readonly #conversations = new SampleConversations()
  readonly #claimed = new Set<string>()
  #failure: Error | undefined
  #endConnection = () => {}
  #saved = ''
  #drafts = this.#openDrafts()
  /**
   * Filled last, in the constructor, since mounting may already ask for a connection, which needs
   * the home.
   */
  #page

  constructor(files: Record<string, string>) {
    this.home = new SampleHome(files)
    this.#conversations.say(CHAT, 'Hello')
    this.#page = this.#openPage()
  }

  lose(absence: Absence): void {
    // The failure is set before the connection ends, so a page that asks again at once meets it.
    this.#failure = ABSENCES[absence]
    this.#endConnection()
  }

  /** Whoever can reach the project again chooses it anew. */
  find(): void {
    this.#failure = undefined
    ;(this.#page.vm as unknown as { chooseAgain(): void }).chooseAgain()
  }

  /** Another connection takes the place of this one. */
  async reconnect(): Promise<void> {
    // #connect puts a new function here, which shows that the page has another connection. With a
    // failure set, acquire throws instead, and the wait below would run into its time limit.
    const end = this.#endConnection
    end()
    await until(() => this.#endConnection !== end)
  }

  goElsewhereAndBack(): void {
    // The new page gets whatever #drafts holds, so going away and back keeps the same drafts.
    this.close()
    this.#page = this.#openPage()
  }

  async openAnotherWindow(): Promise<void> {
    // The old drafts must have caught up before they are dropped. The claims are cleared because
    // the new drafts would otherwise be refused what the old ones had claimed.
    await until(() => !this.#drafts.isBehind())
    this.#claimed.clear()
    this.#drafts = this.#openDrafts()
    this.goElsewhereAndBack()
  }

  close(): void {
    this.#page.unmount()
  }

  sees(selector: string): Promise<void> {
    return until(() => this.#page.find(selector).exists(), selector)
  }

  press(name: string): Promise<void> {
    // Clicks inside the condition: a disabled button is waited for, and the first enabled one is
    // pressed once, as the wait then ends.
    return until(() => {
      const button = this.#buttons(name).find(({ element }) => !element.disabled)
      button?.element.click()
      return button !== undefined
    }, name)
  }

  /** Until there is nothing left for that button to do. */
  async pressAway(name: string): Promise<void> {
    if (this.#buttons(name).length === 0) return
    await this.press(name)
    await until(() => this.#buttons(name).length === 0)
  }

  /** What stands in the message, or in the file on the screen. */
  read(isMessage = false): string | undefined {
    // Without a message field this falls back to the editor, even when the message was asked for.
    const field = this.#page.find('textarea')
    if (isMessage && field.exists()) return (field.element as HTMLTextAreaElement).value
    return this.#editor()?.state.sliceDoc()
  }

  async reads(text: string, isMessage = false): Promise<void> {
    await until(() => this.read(isMessage) === text, text)
  }

  /** The caret stays there. */
  async write(text: string, isMessage = false): Promise<void> {
    const field = this.#page.find('textarea')
    if (isMessage && field.exists()) {
      ;(field.element as HTMLTextAreaElement).focus()
      await field.setValue(text)
      return
    }
    const { state } = this.#editor()!
    this.#editor()!.focus()
    // Replaces the whole document and puts the caret behind the new text, where type goes on.
    const changes = { from: 0, to: state.doc.length, insert: text }
    this.#editor()!.dispatch({ changes, selection: { anchor: text.length }, userEvent: 'input' })
  }

  /** Into whatever has the focus. */
  async type(text: string): Promise<void> {
    await until(() => this.#editor()?.hasFocus === true, 'The caret')
    const editor = this.#editor()!
    editor.dispatch({ ...editor.state.replaceSelection(text), userEvent: 'input.type' })
  }

  /** All that the member has left, in one text. */
  async saveAll(): Promise<string> {
    // Emptied first, so that text here means this save has been committed.
    this.#saved = ''
    await this.press('sharedProject.saveAllLeft')
    await until(() => this.#saved !== '')
    return this.#saved
  }

  #buttons(name: string) {
    return this.#page.findAll('button').filter((each) => each.isVisible() && each.text().includes(name))
  }

  #editor(): EditorView | null {
    const area = this.#page.find('.cm-content')
    return area.exists() ? EditorView.findFromDOM(area.element as HTMLElement) : null
  }

  #openDrafts() {
    return createProjectDrafts({
      accountId: () => ACCOUNT,
      shelf: createDraftShelf(),
      loadCodec: async () => codec,
      // The first claim of a draft adds it and gives true; a second one gives false until the
      // claims are cleared.
      claim: async (draft) => !this.#claimed.has(draft) && this.#claimed.add(draft) !== undefined,
    })
  }

  #openPage() {
    const project = projectEntry(1)
    const membership = { ...project.membership, principalId: ACCOUNT }
    const metadata = {
      controlOrigin: 'https://cloud.example',
      members: async () => ({ items: [] }),
      project: async () => {
        // When the owner is away the service still answers, and the failure shows in acquire
        // alone.
        if (this.#failure && this.#failure !== ABSENCES.owner) throw this.#failure
        return { ...project, membership }
      },
    }
    return mount(SharedProjectsPage, {
      attachTo: document.body,
      props: {
        workspaceOnly: true,
        projectId: project.id,
        loginIdentity: ACCOUNT,
        accountId: ACCOUNT,
        drafts: this.#drafts,
        metadata: metadata as unknown as CollaborationServiceClient,
        prepareConnection: async () => {},
        acquire: async () => {
          if (this.#failure) throw this.#failure
          return { port: this.#connect(), release() {} }
        },
        pickExport: this.#pickExport,
      },
    })
  }

  #connect(): SharedProjectConnection {
    const { promise: stopped, resolve } = Promise.withResolvers<void>()
    this.#endConnection = resolve
    const row = create(HostedConversationSchema, { conversationId: { value: CHAT }, title: 'Talk' })
    const binding = sampleBinding()
    const port = {
      binding,
      stopped,
      subscribe: () => () => {},
      localReplicas: () => [],
      catalog: async () => ({ conversations: [row], hasMore: false }),
      files: new SharedWorkspaceFiles(this.home.connect(), codec, binding),
      retainConversation: <Read>(read: Read) => read,
      commands: { status: async () => ({ state: 1, residentActive: true }) },
    }
    // Inherits from the conversations, so messages outlast a connection, while the properties of
    // port belong to this one and come first in a lookup.
    return Object.assign(Object.create(this.#conversations), port) as SharedProjectConnection
  }

  readonly #pickExport: PickExport = async () => {
    const pieces: string[] = []
    return {
      write: async (_offset, bytes) => void pieces.push(new TextDecoder().decode(bytes)),
      // The text counts from commit on; an aborted export leaves #saved as it was. Zero characters
      // are taken out.
      commit: async () => void (this.#saved = pieces.join('').replaceAll('\0', '')),
      abort: async () => {},
    }
  }
}

/** Time passes meanwhile. */
async function until(isSo: () => boolean, wanted = 'That'): Promise<void> {
  const end = Date.now() + MAX_WAIT_MS
  while (!isSo()) {
    if (Date.now() > end) throw new Error(`${wanted} doesn’t come: ${document.body.textContent}`)
    await vi.advanceTimersByTimeAsync(250)
    // The database needs turns of its own.
    await new Promise<void>((resolve) => setImmediate(resolve))
  }
}

/**
 * Taken as the module loads, so fake timers installed afterwards don't replace it and until can
 * yield a real turn.
 */
const { setImmediate } = globalThis as unknown as { setImmediate: (work: () => void) => void }
