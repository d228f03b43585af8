/*
 * Pins down how a registry takes registrations and how it dispatches. Each test builds its own
 * registry through the loosely typed fixture, so made-up names and answers compile and no state
 * passes between tests. The dispatch tests also run the real payload validation, which is why they
 * use command names that have a schema wherever a handler is meant to be reached. Errors in
 * registering are expected as exceptions, defects of a dispatched command as results.
 */
import { describe, expect, it } from 'vitest'
import { createAnyCommandRegistry } from './any-commands.fixture.ts'
import { isInvalidCommandPayloadResult, isUnhandledCommandResult } from './command-results.ts'

describe('registration', () => {
  // Names are stored trimmed, so the padded and the plain spelling collide in either order: the
  // command is padded at first, the prefix at the second attempt. A name made of blanks trims to
  // nothing and is refused.
  it('takes each name and prefix once, whatever blanks surround it', () => {
    const registry = createAnyCommandRegistry()
    registry.register(' desktop_http_fetch ', () => null)
    registry.registerFallback('quillstead_', () => null)
    expect(() => registry.register('desktop_http_fetch', () => null)).toThrow(
      'Command already registered: desktop_http_fetch',
    )
    expect(() => registry.registerFallback(' quillstead_', () => null)).toThrow(
      'Fallback prefix already registered: quillstead_',
    )
    expect(() => registry.register('  ', () => null)).toThrow('Command registry requires a non-empty command name')
  })

  // The first two registrations in `fill` succeed and the third collides, so the rollback has
  // something to undo. The second run would fail on `desktop_get_cursor_point` if anything had
  // stayed behind.
  it('keeps nothing of a group that fails half-way, and takes the group when it is tried again', () => {
    const registry = createAnyCommandRegistry()
    registry.register('desktop_diagnostic_report', () => 'report')
    const before = registry.listCommands()
    // `last` decides the outcome: a name that is already taken makes the group fail, a free one
    // lets it through.
    const fill = (last: string) => () => {
      registry.register('desktop_get_cursor_point', () => null)
      registry.registerFallback('quillstead_workspace_', () => null)
      registry.register(last, () => null)
    }
    expect(() => registry.registerTogether(fill('desktop_diagnostic_report'))).toThrow('Command already registered')
    expect(registry.listCommands()).toEqual(before)
    registry.registerTogether(fill('desktop_http_cancel'))
    // Three are the report from before the group, the cursor point and the cancel. The fallback
    // prefix is not an exact command and does not count.
    expect(registry.listCommands().exactCommands).toHaveLength(3)
  })

  // Five distinct mentions shrink to four commands: `z_2` is declared twice, and `a` is both
  // registered and declared. Exact commands keep the order of registration, `b` before `a`, while
  // the merged list is sorted.
  it('lists commands and families', () => {
    const registry = createAnyCommandRegistry()
    registry.register('b', () => null)
    registry.register('a', () => null)
    registry.registerFallback('z_', () => null, { commandNames: ['z_2', 'z_1', 'z_2', 'a'] })
    expect(registry.listCommands()).toEqual({
      commandCount: 4,
      commands: ['a', 'b', 'z_1', 'z_2'],
      exactCommands: ['b', 'a'],
      fallbackPrefixes: ['z_'],
      fallbackCommandFamilies: [{ prefix: 'z_', commands: ['a', 'z_1', 'z_2'] }],
    })
  })
})

describe('dispatch', () => {
  // The first family matches but declines, the second does not match, the third takes the command
  // through a promise, and the fourth matches but is never asked. Its longer prefix gives it no
  // precedence.
  it('asks the families in their order until one takes the command', async () => {
    const registry = createAnyCommandRegistry()
    const asked: string[] = []
    const family = (prefix: string, answer: unknown) =>
      registry.registerFallback(prefix, (command) => {
        asked.push(`${prefix} ${command}`)
        return answer
      })
    family('quillstead_', { handled: false })
    family('desktop_', { handled: true, value: 'wrong family' })
    family('quillstead_workspace_', Promise.resolve({ handled: true, value: 7 }))
    family('quillstead_workspace_l', { handled: true, value: 'too late' })
    await expect(registry.dispatch('quillstead_workspace_list')).resolves.toBe(7)
    expect(asked).toEqual(['quillstead_ quillstead_workspace_list', 'quillstead_workspace_ quillstead_workspace_list'])
  })

  // `undefined` is no envelope, so it counts as the result itself. Only an envelope with `handled:
  // false` would have let the second family answer 7.
  it('ends with nothing when a family answers nothing', async () => {
    const registry = createAnyCommandRegistry()
    registry.registerFallback('quillstead_', () => undefined)
    registry.registerFallback('quillstead_workspace_', () => ({ handled: true, value: 7 }))
    await expect(registry.dispatch('quillstead_workspace_list')).resolves.toBeUndefined()
  })

  // Covers both ways to the same answer: the first and the last command match no prefix at all,
  // while the workspace command reaches a family that declines it.
  it('answers for commands that nobody takes, schema or not', async () => {
    const registry = createAnyCommandRegistry()
    registry.registerFallback('quillstead_', () => ({ handled: false }))
    for (const command of ['desktop_get_cursor_point', 'quillstead_workspace_list', '']) {
      const answer = await registry.dispatch(command)
      expect(isUnhandledCommandResult(answer)).toBe(true)
    }
  })

  it('passes a failure of the handler on', async () => {
    const registry = createAnyCommandRegistry()
    const failure = new Error('disk is gone')
    registry.register('desktop_get_cursor_point', () => {
      throw failure
    })
    // `toBe` asks for the very same error object, so wrapping the failure in another error would
    // break this.
    await expect(registry.dispatch('desktop_get_cursor_point')).rejects.toBe(failure)
  })

  // The rows mark the edges of the check. A key that holds `undefined` or is merely inherited
  // counts as missing, an array or `null` is no payload, and blanks do not satisfy a required
  // workspace. Several defects are reported together. `constructor` must not pass for a schema
  // just because every plain object inherits a property of that name.
  it.each([
    ['desktop_claim_ambient_cue', { key: 5 }, 'key must be string'],
    ['desktop_claim_ambient_cue', {}, 'key is required'],
    ['desktop_claim_ambient_cue', { key: undefined }, 'key is required'],
    ['desktop_claim_ambient_cue', Object.create({ key: 'inherited' }), 'key is required'],
    ['desktop_claim_ambient_cue', ['key'], 'payload must be object or undefined'],
    ['desktop_claim_ambient_cue', null, 'payload must be object or undefined'],
    [
      'workspace_read_local_file',
      { file_path: 'notes.md', workspaceId: ' \t' },
      'workspace_root|workspaceRoot|workspaceId|workspace_id|workspacePath|workspace_path is required',
    ],
    [
      'model_picker_visibility_set',
      { modelId: 7 },
      'modelId must be string; visible is required; connectionId|connection_id is required; ' +
        'modelId|model_id is required',
    ],
    ['hosted_device_resource_pick', { kind: NaN }, 'kind must be number'],
    ['constructor', {}, 'payload schema is required'],
    ['not_in_the_table', {}, 'payload schema is required'],
  ])('refuses a payload of %s that misses its schema', async (command, payload, defects) => {
    const registry = createAnyCommandRegistry()
    // The answer would be `reached` if the payload got past the check.
    registry.register(command, () => 'reached')
    const answer = await registry.dispatch(command, payload)
    expect(answer).toEqual({
      error: { code: 'INVALID_COMMAND_PAYLOAD', message: `Invalid payload for ${command}: ${defects}` },
    })
    expect(isInvalidCommandPayloadResult(answer)).toBe(true)
  })

  // The counterparts that must pass: an empty string is still a string, a blank `workspaceId` does
  // no harm when `workspace_id` is filled, and the unknown key is left in place.
  it.each([
    ['desktop_claim_ambient_cue', { key: '' }],
    ['workspace_read_local_file', { path: 'a', workspaceId: ' ', workspace_id: 'w1', unknown: 1 }],
    ['local_attachment_store_file', { bytes: new Uint8Array(2) }],
    ['desktop_get_cursor_point', undefined],
  ])('lets a payload of %s through unchanged', async (command, payload) => {
    const registry = createAnyCommandRegistry()
    // Hands the payload back inside an array, so the test sees what the handler received.
    registry.register(command, (received) => [received])
    await expect(registry.dispatch(command, payload)).resolves.toEqual([payload ?? {}])
  })
})
