import type { ArtifactMaterialization } from '@quillstead/types/artifacts'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ArtifactPublicationOwner } from '../../../agent-runtime-device/artifact-publication-owner.ts'
import type { ArtifactMaterializer } from '../../../agent-runtime-device/artifact-materializer.ts'
import { COMMANDS } from '../command-names.ts'
import type { MaterializeArtifact, Payload, Routes } from '../handler-state.ts'

export interface ArtifactRouteDependencies {
  publications: ArtifactPublicationOwner
  materialize: MaterializeArtifact
  artifactMaterializer: ArtifactMaterializer
}

/** Artifacts as files: to be uploaded by a page, or to be opened by the user. */
export function artifactRoutes({ publications, materialize, artifactMaterializer }: ArtifactRouteDependencies): Routes {
  const onFile =
    (act: (descriptor: ArtifactMaterialization, payload: Payload) => Promise<unknown>) => async (payload: Payload) =>
      act(await materialize(payload), payload)

  return [
    [COMMANDS.PRODUCT_GET_ARTIFACT_PUBLICATION_SOURCE, publications.source],
    [COMMANDS.PRODUCT_PREPARE_ARTIFACT_PUBLICATION, publications.prepare],
    [COMMANDS.PRODUCT_READ_ARTIFACT_PUBLICATION_PART, publications.readPart],
    [COMMANDS.PRODUCT_RELEASE_ARTIFACT_PUBLICATION, publications.release],
    [
      COMMANDS.PRODUCT_MATERIALIZE_ARTIFACT,
      onFile(async (descriptor) => ({
        ...descriptor,
        previewUrl: await artifactMaterializer.previewUrl(descriptor),
      })),
    ],
    [COMMANDS.PRODUCT_LIST_ARTIFACT_OPEN_METHODS, onFile((descriptor) => artifactMaterializer.methods(descriptor))],
    [
      COMMANDS.PRODUCT_OPEN_ARTIFACT,
      onFile(async (descriptor, { method }) => {
        const { preferredApp } = isJsonObject(method) ? method : {}
        await artifactMaterializer.open(descriptor, typeof preferredApp === 'string' ? { preferredApp } : {})
        return descriptor
      }),
    ],
    [
      COMMANDS.PRODUCT_REVEAL_ARTIFACT,
      onFile(async (descriptor) => {
        await artifactMaterializer.reveal(descriptor)
        return descriptor
      }),
    ],
    [
      COMMANDS.PRODUCT_EXPORT_ARTIFACT,
      onFile(async (descriptor, { destinationDir }) => ({
        ...descriptor,
        exportedPath: await artifactMaterializer.exportTo(descriptor, destinationDir),
      })),
    ],
  ]
}
