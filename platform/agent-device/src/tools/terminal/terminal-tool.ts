import { Type } from '@sinclair/typebox'
import { defineTool } from '../../tool-contract/tool.ts'
import { folderForCommands } from '../../tool-contract/workplace.ts'
import { lastingForCommand } from './command-leave.ts'
import { runCommand } from './run-command.ts'

const DEFAULT_SECONDS = 120

/** A command without it is run all the same. */
export const PURPOSE = Type.Optional(
  Type.String({
    maxLength: 240,
    description: 'Always say what it is for, in one short sentence: the user reads it before they agree',
  }),
)

export const terminalTool = defineTool({
  key: 'device.terminal.exec@2',
  name: 'run_terminal_command',
  description:
    'Runs a command in a shell, in the workspace folder, and waits for its end. Nobody can type anything into it. ' +
    'What it leaves in the background ends with it.',
  parameters: Type.Object({
    command: Type.String({ minLength: 1 }),
    description: PURPOSE,
    timeout_seconds: Type.Optional(
      Type.Integer({ minimum: 1, maximum: 3600, description: `Default: ${DEFAULT_SECONDS}` }),
    ),
  }),

  async leave({ command, description = '' }, workplace) {
    const lasting = await lastingForCommand(command, workplace)
    if (!lasting) return null
    return {
      reach: 'terminal',
      title: 'Run this command?',
      question: 'runCommand',
      description,
      effect: `Runs ${command}`,
      lasting,
    }
  },

  run: ({ command, timeout_seconds = DEFAULT_SECONDS }, workplace, { signal }) =>
    runCommand({
      command,
      folder: folderForCommands(workplace),
      searchPath: workplace.commandPath,
      timeoutMs: timeout_seconds * 1000,
      signal,
    }),

  waits: ({ command }) => /\bsleep\s+[\d$]/.test(command),

  tell({ stdout, stderr, exit_code, ended }) {
    const end = {
      timeout: 'It took too long and was ended. Give it more timeout_seconds, or run it in a terminal.',
      stopped: 'It was stopped.',
    }
    return (
      [
        stdout.trimEnd(),
        stderr.trim() === '' ? '' : `[stderr]\n${stderr.trimEnd()}`,
        exit_code === 0 ? '' : `[exit code ${exit_code}]`,
        ended ? end[ended] : '',
      ]
        .filter((part) => part !== '')
        .join('\n') || 'It has printed nothing.'
    )
  },
})
