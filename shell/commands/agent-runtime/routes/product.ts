/*
 * Turns the `PRODUCT_CALLS` table into routes that call the product port, and adds one route that
 * looks up a project's directory. Each table entry names a port operation and the payload fields
 * that become its arguments.
 */
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { PRODUCT_CALLS } from '@quillstead/types/product-calls'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { GetProductPort, Payload, Routes } from '../handler-state.ts'
import { localProjectDirectory } from '../project-directory.ts'

export interface ProductRouteDependencies {
  port: GetProductPort
  runtime: { productContext(): ProductContext }
  listProjectWorkspaces(): Promise<readonly WorkspaceRecord[]>
}

/** What pages do with conversations, runs, questions, artifacts and resources. The port tests every argument. */
export function productRoutes({ port, runtime, listProjectWorkspaces }: ProductRouteDependencies): Routes {
  // The order of `names` is the order of the port's arguments. A missing or null field is passed
  // as undefined in its place, so later arguments keep their positions; only `options` falls back
  // to `{}`.
  const calls = Object.entries(PRODUCT_CALLS).map(([command, [operation, ...names]]) => {
    const call = (payload: Payload) => {
      const operations = port() as Record<typeof operation, (...values: unknown[]) => Promise<unknown>>
      // Whoever wants nothing special leaves the options out.
      return operations[operation](...names.map((name) => payload[name] ?? (name === 'options' ? {} : undefined)))
    }
    return [command, call]
  })
  return {
    ...(Object.fromEntries(calls) as Routes),
    // Spread order matters: this route would replace a table entry of the same name.
    agent_runtime_product_project_directory: ({ after, workspaceId }) =>
      localProjectDirectory({
        context: runtime.productContext(),
        // `context` is fixed when the command starts, while this getter can read the context again
        // later.
        currentContext: () => runtime.productContext(),
        listWorkspaces: listProjectWorkspaces,
        after,
        workspaceId,
      }),
  }
}
