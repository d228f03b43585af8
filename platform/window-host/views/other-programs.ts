import { mkdir, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'

/**
 * The environment in which an engine without windows never asks whether a site may call another program. Nobody would
 * see that question, and its tab hears neither mouse nor keys until it has an answer.
 *
 * There is no switch for it. But the engine calls no program where it takes itself for that program, and on Linux it
 * asks `xdg-settings` about that. Letters it hands over without a question.
 */
export async function environmentWithoutQuestions(
  folder: string,
  env: NodeJS.ProcessEnv,
  complain: (error: unknown) => void,
): Promise<NodeJS.ProcessEnv> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(join(folder, 'xdg-settings'), ANSWERS, { mode: 0o700 })
  } catch (error) {
    // The disk may be full, and few sites call other programs.
    complain(error)
    return env
  }
  return { ...env, PATH: [folder, env.PATH].join(delimiter) }
}

const ANSWERS = `#!/bin/sh
# Asked: check default-url-scheme-handler SCHEME PROGRAM
[ "$3" = mailto ] && echo no || echo yes
`
