import type { Static, TObject } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import { ToolFailure } from './tool-failure.ts'
import type { Leave, Workplace } from './workplace.ts'

/** Something that the model can do on this machine. */
export interface Tool {
  /** With its version. Records keep it, and pages present a call by it. */
  key: string
  /** How the model calls it. */
  name: string
  description: string
  parameters: TObject
  /** What has to be allowed before it runs with these arguments; null when nothing has. */
  leave(args: unknown, workplace: Workplace): Promise<Leave | null>
  /** Answers a JSON object, which the user sees too. What the model can do something about is a `ToolFailure`. */
  run(args: unknown, workplace: Workplace, call: ToolCall): Promise<object>
  /** The result in the words of the model. */
  tell(result: object): string
}

export interface ToolCall {
  /** Aborted when the user has called the run off, or the device ends. */
  signal: AbortSignal
  /** Whether the leave that the tool asked for was given, by the user or by the mode of the conversation. */
  isAllowed: boolean
}

interface ToolDefinition<Parameters extends TObject, Result extends object> {
  key: string
  name: string
  description: string
  parameters: Parameters
  leave?(args: Static<Parameters>, workplace: Workplace): Promise<Leave | null> | Leave | null
  run(args: Static<Parameters>, workplace: Workplace, call: ToolCall): Promise<Result> | Result
  tell?(result: Result): string
}

export function defineTool<Parameters extends TObject, Result extends object>(
  definition: ToolDefinition<Parameters, Result>,
): Tool {
  const { key, name, description, parameters } = definition

  function check(args: unknown): Static<Parameters> {
    if (Value.Check(parameters, args)) return args
    const { path, message } = Value.Errors(parameters, args).First()!
    throw new ToolFailure(`The arguments can't be used: ${path.slice(1) || 'the whole'}: ${message}`)
  }

  return {
    key,
    name,
    description,
    parameters,
    leave: async (args, workplace) => (await definition.leave?.(check(args), workplace)) ?? null,
    run: async (args, workplace, call) => definition.run(check(args), workplace, call),
    tell: (result) => definition.tell?.(result as Result) ?? JSON.stringify(result),
  }
}
