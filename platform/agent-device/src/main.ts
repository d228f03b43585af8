import path from 'node:path'
import { text } from 'node:stream/consumers'
import { finished } from 'node:stream/promises'
import { ROOT_IS_FULL, ROOT_IS_TAKEN, type StartMessage } from '../wire/endpoint.ts'

/**
 * The program that is the agent's device. `serve` is the device itself. The others do something for the application,
 * which talks to them by their standard streams; so nothing secret stands among the arguments. The device has attachments
 * read that way too.
 */
const COMMANDS: Record<string, (...args: string[]) => Promise<void>> = {
  serve,

  async vault(runtimeRoot = '') {
    const { serveVault } = await import('./vault/vault-command.ts')
    await serveVault(path.join(runtimeRoot, 'state'), process.stdin, process.stdout)
  },

  async 'read-attachment'() {
    const { readAttachment } = await import('./attachments/read-attachment.ts')
    await readAttachment(process.stdin, process.stdout)
    await endAtOnce()
  },

  async 'write-document'() {
    const { writeDocument } = await import('./documents/write-document.ts')
    writeDocument()
  },

  async 'draw-deck'() {
    const { answerDrawnDeck } = await import('./presentations/draw-deck-command.ts')
    await answerDrawnDeck(import.meta.filename, process.stdin, process.stdout)
    await endAtOnce()
  },

  /** Runs in threads of the processes that draw slides, without most of what those have loaded. */
  async 'paint-slides'() {
    const { paintSlides } = await import('@quillstead/office-engine/deck/paint-slides')
    await paintSlides()
  },

  async 'work-on-deck'() {
    const { answerDeckWork } = await import('./presentations/deck-work-command.ts')
    await answerDeckWork(import.meta.filename, process.stdin, process.stdout)
    await endAtOnce()
  },

  async 'read-template'() {
    const { answerTemplateStep } = await import('./presentations/templates/template-step-command.ts')
    await answerTemplateStep(import.meta.filename, process.stdin, process.stdout)
    await endAtOnce()
  },

  /** Runs in a thread of the device. */
  async 'project-files'() {
    const { answerDiskWork } = await import('./projects/disk-work/answer-disk-work.ts')
    answerDiskWork()
  },

  async 'workspace-file-removal'() {
    const { removeWorkspaceFile } = await import('./files/workspace-file-removal.ts')
    const request = JSON.parse(await text(process.stdin)) as Parameters<typeof removeWorkspaceFile>[0]
    console.log(JSON.stringify(await removeWorkspaceFile(request)))
  },
}

const DEFAULT_LINGER_MS = 10 * 60 * 1000
const MAX_END_MS = 1200

async function serve(runtimeRoot = '', deviceId = '', build = ''): Promise<void> {
  const [{ serveDevice }, { isDiskFull, isHeldByOthers }] = await Promise.all([
    import('./serve/serve.ts'),
    import('./storage/storage-errors.ts'),
  ])
  // The application listens until the device can be reached, unless it is gone by then.
  const tell = (message: StartMessage) => process.send?.(message, undefined, undefined, () => {})
  try {
    const device = await serveDevice({
      program: import.meta.filename,
      runtimeRoot,
      deviceId,
      build,
      lingerMs: Number(process.env.QUILLSTEAD_AGENT_DEVICE_LINGER_MS ?? DEFAULT_LINGER_MS),
      onStage: (stage) => tell({ stage }),
      end,
      fail(error) {
        console.error('The device cannot go on', error)
        process.exit(1)
      },
    })
    process.once('SIGTERM', end)
    function end(): void {
      void device.close().finally(() => process.exit())
      // It must not keep the next one from starting.
      setTimeout(() => process.exit(), MAX_END_MS)
    }
    tell({ endpoint: device.endpoint })
  } catch (error) {
    if (!isHeldByOthers(error) && !isDiskFull(error)) throw error
    process.exitCode = isHeldByOthers(error) ? ROOT_IS_TAKEN : ROOT_IS_FULL
  }
}

/** Once all is written. An end of its own accord first takes the memory apart, while somebody waits for it. */
async function endAtOnce(): Promise<void> {
  process.stdout.end()
  await finished(process.stdout, { readable: false })
  process.exit()
}

const [name = '', ...args] = process.argv.slice(2)
const command = COMMANDS[name]
if (!command) throw new Error(`The device has no sub-command "${name}"`)
await command(...args)
