import { readFile, stat } from 'node:fs/promises'
import {
  fieldsOf,
  inBothForms,
  parameter,
  parametersOf,
  textParameter,
  type Fields,
} from '@quillstead/computer-use-helper/two-forms'
import type { HostScreen } from '../host/desktop-host.ts'

export interface FrameStore {
  storeLocalAttachment(
    userDataRoot: string,
    request: { bytes: Uint8Array; fileName: string; mimeType: string },
  ): Promise<{ id: string; localPath: string; localUri: string }>
  getLocalAttachment(userDataRoot: string, id: string): Promise<{ localPath: string }>
  getUserDataRoot(): string
  now(): string
}

const PNG = 'image/png'
const ATTACHMENT = 'quillstead-attachment://'
const MAX_PICTURE_BYTES = 64 * 1024 * 1024
const PATH_NAMES = ['framePath', 'frame_path', 'localPath', 'local_path']
const URL_NAMES = ['frameUrl', 'frame_url', 'localUri', 'local_uri']

/** A picture of a screen or window as the host sees it. */
export async function captureFrame(screen: HostScreen, request: Fields, now: () => string): Promise<Fields> {
  const scopeType = textParameter(request, 'scopeType') || 'desktop'
  const wantedDisplay = textParameter(request, 'displayId')
  const wantedWindow = textParameter(request, 'windowId')
  const isWindow = scopeType === 'window'
  await screen.connect()
  const display = screen.displays().find(({ id }) => String(id) === wantedDisplay) ?? screen.primary()
  const { bounds, scaleFactor } = display
  const inPixels = (length: number) => Math.max(1, Math.round(length * scaleFactor))
  const sources = await screen.sources({
    kinds: [isWindow ? 'window' : 'screen'],
    width: inPixels(bounds.width),
    height: inPixels(bounds.height),
    icons: false,
  })
  const source = isWindow
    ? sources.find(({ id }) => !wantedWindow || id === wantedWindow)
    : (sources.find(({ displayId }) => displayId === String(display.id)) ?? sources[0])
  if (!source) throw new Error('COMPUTER_USE_CAPTURE_SOURCE_NOT_FOUND')
  const { thumbnail } = source
  return inBothForms({
    scopeType,
    backend: 'window_host_capture',
    displayId: String(display.id),
    windowId: isWindow ? source.id : null,
    globalX: bounds.x,
    globalY: bounds.y,
    logicalWidth: bounds.width,
    logicalHeight: bounds.height,
    scaleFactor,
    width: thumbnail.width,
    height: thumbnail.height,
    mimeType: PNG,
    base64Png: Buffer.from(await thumbnail.png()).toString('base64'),
    capturedAt: now(),
  })
}

/** Keeps the frame's picture as an attachment, so that the frame itself travels light. */
export async function storeFrame(store: FrameStore, result: unknown): Promise<Fields> {
  const { base64Png: _, base64_png: __, ...frame } = fieldsOf(result)
  const base64 = textParameter(fieldsOf(result), 'base64Png').trim()
  if (!base64) {
    const references = { framePath: firstText(frame, PATH_NAMES), frameUrl: firstText(frame, URL_NAMES) }
    const known = Object.entries(references).filter(([, value]) => value)
    return { ...frame, ...inBothForms(Object.fromEntries(known)) }
  }
  const mimeType = textParameter(frame, 'mimeType').trim() || PNG
  const time = (textParameter(frame, 'capturedAt') || String(Date.now())).replaceAll(/[^A-Za-z0-9._-]+/g, '-')
  const stored = await store.storeLocalAttachment(store.getUserDataRoot(), {
    bytes: Buffer.from(base64, 'base64'),
    fileName: `computer-use-${time}.png`,
    mimeType,
  })
  const references = { frameId: stored.id, framePath: stored.localPath, frameUrl: stored.localUri }
  return { ...frame, ...inBothForms({ mimeType, ...references }) }
}

/** The payload with the picture that its request refers to. */
export async function withFramePicture(store: FrameStore, payload: unknown): Promise<Fields> {
  const request = { ...parametersOf(payload) }
  const filled = { ...fieldsOf(payload), request }
  if (textParameter(request, 'base64Png').trim()) return filled
  const path = await findFrame(store, request)
  if (!path) return filled
  const picture = { base64Png: await readPicture(path), mimeType: parameter(request, 'mimeType') || PNG }
  return { ...filled, request: { ...request, ...inBothForms(picture) } }
}

async function findFrame(store: FrameStore, request: Fields): Promise<string> {
  const path = firstText(request, PATH_NAMES)
  if (path) return path
  const id = textParameter(request, 'frameId').trim() || readQuillsteadAttachmentId(firstText(request, URL_NAMES))
  return id ? (await store.getLocalAttachment(store.getUserDataRoot(), id)).localPath : ''
}

/** Whoever asks names the path: a pipe or a device would never end. */
async function readPicture(path: string): Promise<string> {
  const status = await stat(path)
  if (!status.isFile() || status.size > MAX_PICTURE_BYTES) throw new Error('COMPUTER_USE_FRAME_NOT_READABLE')
  return readFile(path, 'base64')
}

export function readQuillsteadAttachmentId(value: string): string {
  const text = value.trim()
  if (!text.startsWith(ATTACHMENT)) return ''
  const url = URL.parse(text)
  return (url ? url.host || url.pathname : text.slice(ATTACHMENT.length)).replace(/^\/+/, '').trim()
}

/** The first of these fields that isn't blank. */
function firstText(fields: Fields, names: string[]): string {
  return names.map((name) => textParameter(fields, name).trim()).find(Boolean) ?? ''
}
