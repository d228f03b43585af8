import { unavailable } from '../errors.ts'

export const FIGMA_CANVAS_WRITER_VERSION = '1.0.0'

export interface FigmaCanvasWriterStatus {
  running: boolean
  endpoint: string
  companionConnected: boolean
  fullDuplexReady: boolean
  companions: readonly object[]
  queuedJobs: number
  activeJobs: number
}

export interface FigmaCanvasWriter {
  start(): Promise<void>
  /** Answers whether a running writer was closed. */
  close(): Promise<boolean>
  status(): FigmaCanvasWriterStatus
}

export function createFigmaCanvasWriter(): FigmaCanvasWriter {
  return {
    start: unavailable('The Figma canvas writer'),
    close: async () => false,
    status: () => ({
      running: false,
      endpoint: '',
      companionConnected: false,
      fullDuplexReady: false,
      companions: [],
      queuedJobs: 0,
      activeJobs: 0,
    }),
  }
}

export interface FigmaCompanionInstallerOptions {
  sourceRoot: string
  userDataRoot: string
  version: string
  logger: Pick<Console, 'info' | 'warn' | 'error'>
}

export interface FigmaCompanionInstaller {
  install(): Promise<{ changed: boolean; manifestPath: string; version: string }>
}

export function createFigmaCompanionInstaller(_options: FigmaCompanionInstallerOptions): FigmaCompanionInstaller {
  return { install: unavailable('The Figma canvas writer') }
}
