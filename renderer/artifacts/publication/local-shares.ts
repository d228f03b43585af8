import { readStoredRecord, writeStoredRecord } from '../../shell/state/stored-record.ts'
import type { ArtifactShareState, PreviewArtifact } from '../model/preview-artifact.ts'

type LocalFile = Pick<PreviewArtifact, 'localPath' | 'path'>

/**
 * Remembers the links to files of this computer: the cloud doesn't know which file it has a copy of, and without its
 * link nobody could take it back.
 */
export function createLocalShares({ userId, storage }: LocalSharesOptions) {
  const key = () => `quillstead.local-file-shares.v1:${userId()}`
  const read = () => readStoredRecord(storage, key()) ?? {}
  const pathOf = ({ localPath, path }: LocalFile) => localPath ?? path

  return {
    get(file: LocalFile): ArtifactShareState | null {
      const shares = read()
      return Object.hasOwn(shares, pathOf(file)) ? (shares[pathOf(file)] as ArtifactShareState) : null
    },
    keep(file: LocalFile, share: ArtifactShareState): void {
      writeStoredRecord(storage, key(), { ...read(), [pathOf(file)]: share })
    },
    forget(file: LocalFile): void {
      const { [pathOf(file)]: _, ...others } = read()
      writeStoredRecord(storage, key(), others)
    },
  }
}

export interface LocalSharesOptions {
  userId(): string
  storage: Pick<Storage, 'getItem' | 'setItem'>
}
