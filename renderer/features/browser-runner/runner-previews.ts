/*
 * Installs previews in one runner, serves their lazy files and releases them again. Questions that
 * want an answer get a random request id and wait in a map until the runner answers, ten seconds
 * pass or everything fails. A bundle with files that lack bytes also gets a resource server, kept
 * by session id, which answers the runner's requests through the reader. That server outlives the
 * installation and is closed by a release, a failed installation or the failure of all.
 */
import { buffersOf, ownBuffer } from './handed-over-files.ts'
import { entranceOf, validatePreviewBundle, type PreviewBundle, type ReadPreviewFile } from './preview-bundle.ts'
import { PreviewResourceServer } from './preview-resource-server.ts'
import type { RunnerConnection } from './runner-connection.ts'
import { MAX_ANSWER_MILLIS, type RunnerMessage } from './runner-messages.ts'

export interface InstalledPreview {
  sessionId: string
  url: string
  expiresAt: number
}

const MAX_RELEASES = 32

/** A question that the runner hasn't answered. */
interface Pending<About, Answer> {
  readonly about: About
  readonly resolve: (answer: Answer) => void
  readonly reject: (reason: Error) => void
}

/** The web sites that one runner shows. */
export class RunnerPreviews {
  readonly #connection: RunnerConnection
  readonly #resources = new Map<string, PreviewResourceServer>()
  readonly #installs = new Map<string, Pending<PreviewBundle, InstalledPreview>>()
  /** About sessions. */
  readonly #releases = new Map<string, Pending<string, void>>()

  constructor(connection: RunnerConnection) {
    this.#connection = connection
  }

  async install(bundle: PreviewBundle, reader?: ReadPreviewFile): Promise<InstalledPreview> {
    validatePreviewBundle(bundle)
    await this.#connection.connect()
    const { sessionId } = bundle
    // The server must stand before the installation is posted, since requests for files are looked
    // up in the map. It is also outside the `try`: when the session id is in use already, the
    // error must not close the resources of the preview that owns it.
    if (bundle.files.some(({ bytes }) => !bytes)) this.#serveLazyFiles(bundle, reader)
    const packed = { ...bundle, files: bundle.files.map(ownBuffer) }
    try {
      return await this.#ask(this.#installs, bundle, 'Browser Preview installation timed out', (requestId) => {
        this.#connection.post({ type: 'preview-install', requestId, bundle: packed }, buffersOf(packed.files))
      })
    } catch (error) {
      // Without this a refused or unanswered installation would leave its server behind, and the
      // same session id could never serve lazy files again.
      this.#closeResources(sessionId)
      throw error
    }
  }

  /**
   * Expects no answer, unlike `releaseAndWait`, so it can't tell whether the runner let go of the
   * session.
   */
  release(sessionId: string): void {
    this.#closeResources(sessionId)
    this.#connection.post({ type: 'preview-release', sessionId })
  }

  async releaseAndWait(sessionId: string): Promise<void> {
    // Comes before the checks, so the page stops serving files even when the method then throws.
    this.#closeResources(sessionId)
    if (!this.#connection.probe?.previewReleaseAcknowledgement) {
      throw new Error('Original Preview release acknowledgement is unavailable')
    }
    // With 32 releases unanswered the next one throws at once. Each frees its place when it is
    // answered or times out.
    if (this.#releases.size >= MAX_RELEASES) throw new Error('Too many pending Preview releases')
    const timeout = 'Original Preview release acknowledgement timed out'
    await this.#ask(this.#releases, sessionId, timeout, (requestId) => {
      this.#connection.post({ type: 'preview-release-request', requestId, sessionId })
    })
  }

  receive(message: RunnerMessage): void {
    if (message.type === 'preview-resource-request') this.#resources.get(message.sessionId)?.accept(message)
    if (message.type === 'preview-installed') this.#confirmInstall(message)
    if (message.type === 'preview-released') this.#confirmRelease(message)
    if (message.type === 'preview-error') {
      // Request ids are random UUIDs, so one is found in at most one of the two maps. An error
      // that comes after the deadline finds nothing and is dropped.
      const pending = this.#releases.get(message.requestId) ?? this.#installs.get(message.requestId)
      pending?.reject(new Error(`${message.code}: ${message.message}`))
    }
  }

  /**
   * Only rejects the questions. Their entries are removed by the `finally` of `#ask` that waits on
   * each.
   */
  failAll(installReason: Error, releaseReason: Error): void {
    for (const sessionId of this.#resources.keys()) this.#closeResources(sessionId)
    for (const { reject } of this.#installs.values()) reject(installReason)
    for (const { reject } of this.#releases.values()) reject(releaseReason)
  }

  #serveLazyFiles(bundle: PreviewBundle, reader: ReadPreviewFile | undefined): void {
    const { probe } = this.#connection
    // Lazy files need a reader on the page and both features in the runner. One missing is enough
    // to refuse the bundle.
    if (!reader || !probe?.previewLazyResources || !probe.previewWorkerIsolation) {
      throw new Error('Browser Preview resource owner is unavailable')
    }
    if (this.#resources.has(bundle.sessionId)) throw new Error('Preview identity reused')
    const server = new PreviewResourceServer(bundle, reader, (reply) => {
      const packed = ownBuffer(reply)
      this.#connection.post({ type: 'preview-resource-reply', ...packed }, buffersOf([packed]))
    })
    this.#resources.set(bundle.sessionId, server)
  }

  #closeResources(sessionId: string): void {
    this.#resources.get(sessionId)?.close()
    this.#resources.delete(sessionId)
  }

  #confirmInstall(answer: Extract<RunnerMessage, { type: 'preview-installed' }>): void {
    const install = this.#installs.get(answer.requestId)
    if (!install) return
    const { sessionId, expiresAt } = install.about
    const path = entranceOf(install.about)
    // The runner has to repeat all three values of the bundle. The result is then built from the
    // page's own values, with the path resolved against the connection's origin.
    if (answer.sessionId === sessionId && answer.expiresAt === expiresAt && answer.path === path) {
      install.resolve({ sessionId, url: new URL(path, this.#connection.origin).href, expiresAt })
    } else {
      install.reject(new Error('Browser Preview installation acknowledgement is invalid'))
    }
  }

  #confirmRelease({ requestId, sessionId }: Extract<RunnerMessage, { type: 'preview-released' }>): void {
    const release = this.#releases.get(requestId)
    if (release?.about === sessionId) release.resolve()
    else release?.reject(new Error('Original Preview release identity mismatch'))
  }

  async #ask<About, Answer>(
    pending: Map<string, Pending<About, Answer>>,
    about: About,
    timeout: string,
    post: (requestId: string) => void,
  ): Promise<Answer> {
    const requestId = crypto.randomUUID()
    const { promise, resolve, reject } = Promise.withResolvers<Answer>()
    const deadline = setTimeout(() => reject(new Error(timeout)), MAX_ANSWER_MILLIS)
    // Registered before the post, so that an answer always finds its question. If the post throws,
    // `finally` still clears the timer and the entry.
    pending.set(requestId, { about, resolve, reject })
    try {
      post(requestId)
      return await promise
    } finally {
      clearTimeout(deadline)
      pending.delete(requestId)
    }
  }
}
