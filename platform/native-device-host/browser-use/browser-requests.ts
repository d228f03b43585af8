/*
 * Builds typed browser requests from input whose fields may be missing or of the wrong type. Each
 * reader makes a new object from the fields it knows, so others are dropped. A bad session id, an
 * unknown action or an overlong navigation address throws `INVALID_BROWSER_REQUEST`; most other
 * fields fall back to a default or to undefined.
 */
import {
  BROWSER_ACTIONS,
  type BrowserActionRequest,
  type BrowserNavigationRequest,
  type BrowserObserveRequest,
  type BrowserSessionRequest,
} from '@quillstead/types/device-surfaces'
import { membersOrNone, type Untested } from '@quillstead/types/json-object'
import { DeviceHostError } from '../errors.ts'
import type { PanelRequest } from './browser-use-controller.ts'

export type Fields = Record<string, unknown>
/** `hostWebContentsId` is set by the bridge. */
export type ShownPanel = PanelRequest & { ownerRunId?: string }

/**
 * Both limits count UTF-16 units after trimming and are themselves allowed: an id of 512 passes,
 * one of 513 throws.
 */
const MAX_ID = 512
const MAX_URL = 64 * 1024

/**
 * The profile is persistent unless the flag is exactly `false`; a missing flag or the text 'false'
 * leaves it so.
 */
export function readSessionRequest(request: Untested<BrowserSessionRequest>): BrowserSessionRequest {
  return {
    browserSessionId: idOf(request, 'browserSessionId'),
    ownerSessionKey: optionalText(request, 'ownerSessionKey') ?? '',
    profileId: idOf(request, 'profileId'),
    persistentProfile: request.persistentProfile !== false,
    downloadDirectory: optionalText(request, 'downloadDirectory') ?? '',
    engine: optionalText(request, 'engine') ?? '',
    formerSessionId: optionalText(request, 'formerSessionId'),
  }
}

/**
 * Visible unless told `false`, whereas `screenshot` and `staysOnSite` below need exactly `true`.
 */
export function readPanelRequest(request: Untested<ShownPanel>): ShownPanel {
  return {
    browserSessionId: idOf(request, 'browserSessionId'),
    ownerRunId: optionalText(request, 'ownerRunId'),
    rect: request.rect,
    visible: request.visible !== false,
    hostWebContentsId: request.hostWebContentsId as number | undefined,
  }
}

export function readNavigationRequest(request: Untested<BrowserNavigationRequest>): BrowserNavigationRequest {
  // A missing address is no error here: it goes on as ''.
  const url = optionalText(request, 'url') ?? ''
  if (url.length > MAX_URL) throw invalid('url')
  return { browserSessionId: idOf(request, 'browserSessionId'), tabId: optionalText(request, 'tabId'), url }
}

export function readObserveRequest(request: Untested<BrowserObserveRequest>): BrowserObserveRequest {
  return {
    browserSessionId: idOf(request, 'browserSessionId'),
    runId: optionalText(request, 'runId'),
    tabId: optionalText(request, 'tabId'),
    screenshot: request.screenshot === true,
  }
}

/**
 * Entries of `files` that aren't text are left out, and an empty array stays an array, so it
 * differs from a missing one.
 */
export function readActionRequest(request: Untested<BrowserActionRequest>): BrowserActionRequest {
  // Gives back the list's own value, which has the literal type that `action` needs.
  const action = BROWSER_ACTIONS.find((known) => known === request.action)
  if (!action) throw invalid('action')
  // A point counts only as a whole. `{ x: 10 }` and `{ x: '10', y: 5 }` both end as undefined,
  // since `Number.isFinite` converts nothing.
  const { x, y } = membersOrNone(request.point)
  return {
    browserSessionId: idOf(request, 'browserSessionId'),
    runId: optionalText(request, 'runId'),
    generation: optionalNumber(request, 'generation'),
    action,
    ref: optionalText(request, 'ref'),
    point: Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : undefined,
    // As it is: spaces at its ends may be meant.
    text: typeof request.text === 'string' ? request.text : undefined,
    keys: optionalText(request, 'keys'),
    url: optionalText(request, 'url'),
    deltaY: optionalNumber(request, 'deltaY'),
    files: Array.isArray(request.files) ? request.files.filter((file) => typeof file === 'string') : undefined,
    site: typeof request.site === 'string' ? request.site : undefined,
    staysOnSite: request.staysOnSite === true,
  }
}

/**
 * Returns the trimmed id, so ' a ' and 'a' mean the same session. Blank text counts as missing.
 */
export function idOf<Key extends string>(source: { readonly [Name in Key]?: unknown }, key: Key): string {
  const id = optionalText(source, key)
  if (!id || id.length > MAX_ID) throw invalid(key)
  return id
}

export function optionalText<Key extends string>(
  source: { readonly [Name in Key]?: unknown },
  key: Key,
): string | undefined {
  const value = source[key]
  // `||` turns both the `false` of a wrong type and the '' of blank text into undefined, so
  // callers can add their default with `??`.
  return (typeof value === 'string' && value.trim()) || undefined
}

/**
 * Zero is kept, unlike blank text above: 0 stays 0, while NaN, Infinity and '5' become undefined.
 */
function optionalNumber<Key extends string>(
  source: { readonly [Name in Key]?: unknown },
  key: Key,
): number | undefined {
  const value = source[key]
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

function invalid(field: string): DeviceHostError {
  return new DeviceHostError('INVALID_BROWSER_REQUEST', `The browser request's ${field} is missing or invalid`)
}
