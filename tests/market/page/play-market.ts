/*
 * Builds a market runtime from the few parts a scene provides. Each part is wrapped so that using
 * a member nobody provided fails with its name.
 */
import type { SkillMarketRuntime } from '../../../renderer/features/market/owner/market-runtime.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'

/** A market of which only some parts are there. Whoever asks for others is told so. */
export function playMarket(
  parts: Partial<{ [Part in keyof SkillMarketRuntime]: Partial<SkillMarketRuntime[Part]> }>,
): SkillMarketRuntime {
  // Messages and questions go to the real feedback, so scenes can show them. The rest does
  // nothing.
  const client: Partial<SkillMarketRuntime['client']> = {
    notify: (kind, message, source) => void clientFeedback[kind](message, { source }),
    confirmDelete: ({ onConfirm, ...question }) => clientFeedback.confirmDelete({ ...question, onOk: onConfirm }),
    confirmAction: ({ onConfirm, ...question }) => clientFeedback.confirm({ ...question, onOk: onConfirm }),
    openExternalUrl: async () => {},
    copyText: async () => {},
    trackEvent() {},
    trackFailure() {},
  }
  const missing = { capabilityMarket: {}, publicMarket: {}, localMarket: {}, archive: {} }
  // Only the client is merged member by member. Any other part that is given replaces its empty
  // one whole.
  const market = { ...missing, ...parts, client: { ...client, ...parts.client } }
  const played = Object.entries(market).map(([name, part]) => [name, part && refuseOthers(name, part)])
  return Object.fromEntries(played) as SkillMarketRuntime
}

/** Optional members that aren't there stay absent. */
const OPTIONAL = ['nativeComponents', 'integrationConnections', 'readFile', 'hostedModels', 'systemPermissions']

function refuseOthers(name: string, part: object): object {
  return new Proxy(part, {
    get(target, member) {
      // Optional members read as undefined, so code that checks for them takes its usual path
      // without them.
      if (member in target || typeof member === 'symbol' || OPTIONAL.includes(member))
        return Reflect.get(target, member)
      // Reading the member doesn't fail yet. Only the call rejects.
      return () => Promise.reject(new Error(`${name}.${member} isn’t played here`))
    },
  })
}
