/**
 * What pages can ask of the shell, and what it answers. Types only: the shell parses what arrives, and takes a field in
 * all its spellings. Here stands the one that pages write.
 */
import type { AgentCommands } from './desktop-commands/agent.ts'
import type { ApplicationCommands } from './desktop-commands/application.ts'
import type { ComputerCommands } from './desktop-commands/computer.ts'
import type { ModelConnectionCommands } from './desktop-commands/model-connections.ts'
import type { WorkspaceCommands } from './desktop-commands/workspaces.ts'
import type { CommandErrorResult } from './desktop-bridge.ts'

/** Answered by the command registry, which may also answer a `CommandErrorResult`. */
export interface RegistryCommands
  extends ApplicationCommands, ComputerCommands, ModelConnectionCommands, WorkspaceCommands {}

export interface DesktopCommands extends RegistryCommands, AgentCommands {}

export type DesktopCommand = keyof DesktopCommands

/** Nothing, or the payload. */
export type PayloadOf<Name extends DesktopCommand> = Parameters<DesktopCommands[Name]>

export type AnswerOf<Name extends DesktopCommand> = ReturnType<DesktopCommands[Name]>

/** With the defects that come as answers. */
export type ReplyTo<Name extends DesktopCommand> = Name extends keyof RegistryCommands
  ? AnswerOf<Name> | CommandErrorResult
  : AnswerOf<Name>

/** A payload as it reaches the shell: any field may be missing or hold anything, and stand in camel or snake case. */
export type ReceivedPayload<Name extends DesktopCommand> = {
  readonly [Field in FieldOf<Name> as Field | SnakeCase<Field>]?: unknown
}

/** As pages spell it. */
export type FieldOf<Name extends DesktopCommand> = KeyOfAny<PayloadOf<Name>[0]>

/** Takes commands of the registry. */
export interface CommandRegistrar {
  register<Name extends keyof RegistryCommands>(name: Name, handler: CommandHandler<Name>): void
}

export type CommandHandler<Name extends DesktopCommand> = (
  payload: ReceivedPayload<Name>,
) => Given<[AnswerOf<Name>] extends [void] ? void : ReplyTo<Name>>

/** What is given where an answer is wanted, now or later. Where none is wanted, anything does. */
export type Given<Answer> = [Answer] extends [void] ? unknown : Answer | Promise<Answer>

/** Of a choice of payloads, the fields of all. */
type KeyOfAny<Payload> = Payload extends object ? Extract<keyof Payload, string> : never

type SnakeCase<Name extends string> = Name extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${SnakeCase<Rest>}`
  : ''
