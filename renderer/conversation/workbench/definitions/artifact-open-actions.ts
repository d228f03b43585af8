import type { LocalOpenMethod } from '@quillstead/types/workspace-files'

/** What the cards of delivered files can ask for. What is absent can't be done. Failures carry a text for the user. */
export interface ArtifactOpenActions {
  /** The name to show, when it isn't the artifact's own any more. */
  readonly currentName?: (artifactId: string) => string | undefined
  /** An address that an image element can load. */
  readonly previewUrl?: (artifactId: string) => Promise<string>
  readonly listMethods?: (artifactId: string) => Promise<readonly LocalOpenMethod[]>
  /** Ends when the chosen application has the file. */
  readonly openWith?: (artifactId: string, methodId: string) => Promise<void>
  /** Leads to what a shared project had at its end. Its files never came into the folder. */
  readonly showKeptFiles?: (() => void) | undefined
}
