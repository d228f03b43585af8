import { unavailable } from '../errors.ts'

export interface OfficeRuntime {
  previewPresentation(request: PresentationPreviewRequest): Promise<object>
}

export interface PresentationPreviewRequest {
  sourcePath: string
  workspaceRoot: string
}

export interface PackagedOfficeRuntimeOptions {
  isDevelopment: boolean
  binaryPath: string
  resourcesRoot: string
  runtimeRoot: string
}

/** Always answers a runtime: without one the shell could build none of its domains. */
export async function loadPackagedOfficeRuntime(_options: PackagedOfficeRuntimeOptions): Promise<OfficeRuntime> {
  return { previewPresentation: unavailable('Presentation preview') }
}
