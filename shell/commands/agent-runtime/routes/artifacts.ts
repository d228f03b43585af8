/*
 * Builds the command table for artifacts. The four publication commands are the publication
 * owner's own methods and get the payload directly. The other five go through `onFile`, which
 * first has the payload materialized into a descriptor and then hands that to the materializer.
 * Opening and revealing answer the plain descriptor, while materializing and exporting answer it
 * with one more field.
 */
import type { ArtifactMaterialization } from '@quillstead/types/artifacts'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ArtifactPublicationOwner } from '../../../agent-runtime-device/artifact-publication-owner.ts'
import type { ArtifactMaterializer } from '../../../agent-runtime-device/artifact-materializer.ts'
import type { MaterializeArtifact, Payload, Routes } from '../handler-state.ts'

export interface ArtifactRouteDependencies {
  publications: ArtifactPublicationOwner
  materialize: MaterializeArtifact
  artifactMaterializer: ArtifactMaterializer
}

/** Artifacts as files: to be uploaded by a page, or to be opened by the user. */
export function artifactRoutes({ publications, materialize, artifactMaterializer }: ArtifactRouteDependencies): Routes {
  // `act` runs only after materializing has succeeded, so a rejection there fails the command and
  // nothing is opened, revealed or exported. The payload goes along for arguments that belong to
  // the action alone, such as `method` and `destinationDir`.
  const onFile =
    <Answer>(act: (descriptor: ArtifactMaterialization, payload: Payload) => Promise<Answer>) =>
    async (payload: Payload) =>
      act(await materialize(payload), payload)

  return {
    agent_runtime_product_get_artifact_publication_source: publications.source,
    agent_runtime_product_prepare_artifact_publication: publications.prepare,
    agent_runtime_product_read_artifact_publication_part: publications.readPart,
    agent_runtime_product_release_artifact_publication: publications.release,
    agent_runtime_product_materialize_artifact: onFile(async (descriptor) => ({
      ...descriptor,
      previewUrl: await artifactMaterializer.previewUrl(descriptor),
    })),
    agent_runtime_product_list_artifact_open_methods: onFile(async (descriptor) => [
      ...(await artifactMaterializer.methods(descriptor)),
    ]),
    agent_runtime_product_open_artifact: onFile(async (descriptor, { method }) => {
      // A `method` that isn't a JSON object counts as `{}`, and a `preferredApp` that isn't a
      // string is left out: `{ preferredApp: 5 }` opens the artifact with empty options.
      const { preferredApp } = isJsonObject(method) ? method : {}
      await artifactMaterializer.open(descriptor, typeof preferredApp === 'string' ? { preferredApp } : {})
      return descriptor
    }),
    agent_runtime_product_reveal_artifact: onFile(async (descriptor) => {
      await artifactMaterializer.reveal(descriptor)
      return descriptor
    }),
    agent_runtime_product_export_artifact: onFile(async (descriptor, { destinationDir }) => ({
      ...descriptor,
      exportedPath: await artifactMaterializer.exportTo(descriptor, destinationDir),
    })),
  }
}
