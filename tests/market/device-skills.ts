/*
 * Opens a test agent and routes the page's skill commands through the shell's runtime routes to
 * that agent's skill handlers, in memory. Each command is noted before it is answered, and a test
 * may swap in a changed reply by command name. It also packs skill archives into the agent's
 * workspace, for tests that import one.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { packSkill } from '@quillstead/skill-package/skill-archive'
import { onTestFinished } from 'vitest'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { openTestAgent } from '../../platform/agent-device/src/loop/agent-loop.fixture.ts'
import type { InvokeCommand } from '../../renderer/agent-runtime/port/device-commands.ts'
import type { SkillCommandDependencies } from '../../renderer/features/plugins/skills/runtime-skill-catalog.ts'
import { createSkillChanges } from '../../renderer/features/plugins/skills/skill-changes.ts'
import { routeOf } from '../../shell/commands/agent-runtime/handler-state.ts'
import { runtimeServiceRoutes } from '../../shell/commands/agent-runtime/routes/runtime-service.ts'

type Reply = Record<string, unknown>

/** An agent with its skills, which answers the page's commands by the shell's own routes. */
export async function openAgentWithSkills() {
  const agent = await openTestAgent()
  // Bound to the test that calls this, so it has to be opened while one runs.
  onTestFinished(() => agent.close())
  const client = inMemoryClient(agent.skills.handlers)
  const routes = runtimeServiceRoutes({
    runtime: { runtimeServiceClient: () => client, productContext: () => ({}) as never },
    controlPlane: { configureHostedResident: () => Promise.reject(new Error('Nobody asks for it')) },
    wakeAutomations() {},
  })
  const commands: string[] = []
  // Holds one change per command: setting another for the same command replaces the first.
  const changes = new Map<string, (reply: Reply) => Reply>()
  const invoke = async (command: string, payload?: object) => {
    commands.push(command)
    const reply = (await routeOf(routes, command)!({ ...payload })) as Reply
    // The change gets a shallow copy, so it can set top-level members without touching the
    // handler's reply. Without a change, or when one returns nothing, the reply goes through as it
    // was.
    return changes.get(command)?.({ ...reply }) ?? reply
  }
  const access: SkillCommandDependencies = {
    invoke: invoke as InvokeCommand,
    runtime: {
      getSnapshot: () => ({ state: 'ready', reason: '', status: null }),
      ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')),
    },
    changes: createSkillChanges(),
  }
  return {
    agent,
    access,
    /** What the page has asked for. */
    commands,
    /** Answers to a command arrive otherwise from now on. */
    change: (command: string, change: (reply: Reply) => Reply) => void changes.set(command, change),

    // Keys are paths inside the archive, values their text. The same name twice overwrites the
    // earlier archive.
    async packed(name: string, files: Readonly<Record<string, string>>): Promise<string> {
      const entries = Object.entries(files).map(([file, text]) => [file, new Uint8Array(Buffer.from(text))] as const)
      const place = path.join(agent.workspace, `${name}.zip`)
      await writeFile(place, packSkill(new Map(entries)))
      return place
    },
  }
}

/**
 * `more` goes into the front matter right before the closing dashes, so it must end with a line
 * break of its own: 'version: 2\n' works, while 'version: 2' would run into the dashes.
 */
export function skillText(name: string, more = ''): string {
  return `---\nname: ${name}\ndescription: Knows all about ${name}\n${more}---\nRead everything first.`
}
