/*
 * Runs the commands that arrive as messages and answers with a value or a refusal under the same
 * id, moving the pixels of a picture instead of copying them.
 */
import { createPlaybackCommands, type ImportEngine, type PlaybackCommand, refusalOf } from './playback-commands.ts'
import type { PlaybackReply } from './worker-channel.ts'

/**
 * The address is known only at run time, so Vite has to leave this import alone.
 */
const importEngine = (entry: string) => import(/* @vite-ignore */ entry) as ReturnType<ImportEngine>
const run = createPlaybackCommands(importEngine)

self.onmessage = ({ data: { id, command } }: MessageEvent<{ id: number; command: PlaybackCommand }>) => {
  run(command).then(
    (value) => answer({ id, ok: true, value }, value ? [value.pixels.buffer] : []),
    (error: unknown) => answer({ id, ...refusalOf(error) }),
  )
}

function answer(reply: PlaybackReply, transfer: Transferable[] = []): void {
  self.postMessage(reply, { transfer })
}
