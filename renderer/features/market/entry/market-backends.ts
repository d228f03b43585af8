/*
 * Wires the market to the services of the application. `createSkillMarketBackends` is called for
 * one owner and hands `assertOwner` to the extension market, the public market and the plug-in
 * manager, so that these can check it themselves. The local library, the archive picker's function
 * and `client` are shared by all owners. `client` adapts feedback, telemetry, clipboard and system
 * permissions to the shape that the market expects.
 */
import { modelCatalog } from '../../../model-connections/app-model-catalog.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { getApiOrigin } from '../../../shell/http/api-origin.ts'
import { httpClient } from '../../../shell/http/http-client.ts'
import { isLoopbackHttpUrl } from '../../../shell/http/loopback-fetch.ts'
import { copyTextToClipboard } from '../../../shell/support/clipboard.ts'
import { openExternalLink } from '../../../shell/support/external-link.ts'
import { trackClientEvent, trackClientFailure } from '../../../shell/telemetry/telemetry.ts'
import {
  getComputerUsePermissionsStatus,
  openComputerUsePermissionSettings,
  requestComputerUsePermissions,
} from '../../computer-use/index.ts'
import {
  createOwnedPluginManager,
  getCanvasWriterStatus,
  installCanvasWriterCompanion,
  runtimeSkillCatalog,
  runtimeSkillLibrary,
} from '../../plugins/index.ts'
import type { SkillMarketBackends } from '../owner/market-owner.ts'
import type { MarketClient } from '../owner/market-runtime.ts'
import { createExtensionMarketHttpClient } from '../service/extension-market-client.ts'
import { createProtobufMarketTransport } from '../service/protobuf-transport.ts'
import { createPublicSkillMarket } from '../service/public-skill-market.ts'
import { chooseSkillArchiveFile, downloadSkillArchive } from '../service/skill-archives.ts'
import { SkillMarketPublicApi } from '../service/skill-market-api.ts'

/** What the market works with in this application. `assertOwner` fails once whoever it works for has left. */
export function createSkillMarketBackends(assertOwner: () => void): SkillMarketBackends {
  // The origin is read once per call, so a later change counts only for backends created after it.
  // For a loopback origin the spread adds nothing, and the key `extensionMarket` is absent rather
  // than undefined; whoever uses it must check for it.
  return {
    // What a marketplace installs belongs to an account elsewhere, which a service on this computer doesn't have.
    ...(!isLoopbackHttpUrl(getApiOrigin()) && {
      extensionMarket: createExtensionMarketHttpClient(
        httpClient,
        { product: 'quillstead', surface: 'desktop' },
        () => crypto.randomUUID(),
        assertOwner,
        createProtobufMarketTransport(httpClient),
      ),
    }),
    publicMarket: createPublicSkillMarket(assertOwner, {
      api: new SkillMarketPublicApi(),
      download: downloadSkillArchive,
      importArchive: runtimeSkillCatalog.importRuntimeSkillArchive,
    }),
    localMarket: runtimeSkillLibrary,
    capabilityMarket: createOwnedPluginManager(assertOwner),
    archive: { pick: chooseSkillArchiveFile },
    client,
  }
}

/**
 * One object for all calls, since nothing in it is bound to an owner. The function above reads it
 * only when called, by which time it is set.
 */
const client: MarketClient = {
  copyText: copyTextToClipboard,
  openExternalUrl: openExternalLink,
  // `kind` picks the method of `clientFeedback`, so each kind of the market needs a method of that
  // name there.
  notify: (kind, message, source) => void clientFeedback[kind](message, { source }),
  // The dialog calls its callback `onOk`; the rest of the question passes through as it is.
  confirmDelete: ({ onConfirm, ...question }) => clientFeedback.confirmDelete({ ...question, onOk: onConfirm }),
  // `warning` is taken out and becomes the variant: true gives 'warning', and false or undefined
  // gives 'default'.
  confirmAction: ({ onConfirm, warning, ...question }) =>
    clientFeedback.confirm({ ...question, variant: warning ? 'warning' : 'default', onOk: onConfirm }),
  trackEvent: trackClientEvent,
  trackFailure: trackClientFailure,
  getFigmaCanvasWriterStatus: getCanvasWriterStatus,
  installFigmaCanvasWriter: installCanvasWriterCompanion,
  hostedModels: modelCatalog,
  systemPermissions: {
    read: getComputerUsePermissionsStatus,
    // The answer wraps the permissions in `status`; unwrapped, it can replace a snapshot just as
    // the result of `read` does.
    request: async (request) => (await requestComputerUsePermissions(request)).status,
    open: openComputerUsePermissionSettings,
  },
}
