import path from 'node:path'
import cors from '@fastify/cors'
import { createAccounts } from './accounts/accounts.ts'
import { createLogins } from './accounts/logins.ts'
import { createMailCodes, type Mail, type MailPurpose } from './accounts/mail-codes.ts'
import { createPasswords, type Passwords } from './accounts/passwords.ts'
import { createApp, type CloudApp } from './app.ts'
import { createInvitations } from './collaboration/invitations.ts'
import { createProjects } from './collaboration/projects.ts'
import { serveAccounts } from './families/accounts.ts'
import { serveCaseShowcases } from './families/case-showcases.ts'
import { type ChannelHome, serveChannels } from './families/channels.ts'
import { serveCollaboration } from './families/collaboration.ts'
import { serveDeviceControl } from './families/device-control.ts'
import { serveFlows } from './families/flows.ts'
import { serveModels } from './families/models.ts'
import { servePersonalData } from './families/personal-data.ts'
import { servePresentationTemplates, type TemplateHome } from './families/presentation-templates.ts'
import { servePublications } from './families/publications.ts'
import { serveReports } from './families/reports.ts'
import { serveSkillMarket } from './families/skill-market.ts'
import { serveSystemCapabilities } from './families/system-capabilities.ts'
import { serveTaskHub } from './families/task-hub.ts'
import { serveUpdateFeed } from './families/updates.ts'
import { loadGrantKey } from './grant-key.ts'
import { keepAnswersInert, refuseStrangers, requireLogin } from './guard.ts'
import { createForcedFailures, type ForceFailure } from './forced-failures.ts'
import type { Relay } from './relay.ts'
import { createRelayCredentials } from './relay-credentials.ts'
import { answerFailures } from './reply.ts'
import { openStore, type Store } from './store.ts'
import type { LookUp } from './task-hub/link-decisions.ts'
import { CODE_OVER_PAGE, type Text } from './texts.ts'

export interface ServiceOptions {
  /** Where everything lies that the service keeps. */
  dir: string
  /** Where the application's pages come from: no other web page may ask for anything. */
  pageOrigins: readonly string[]
  /** Of the application that runs here. */
  version: string
  /** Where links to what people share lead to. Without it nothing can be shared. */
  shareOrigin?: string
  /** Shows a code to the person at this computer, out of reach of pages, logs and other programs. */
  deliver(mail: Mail): void
  /** Tells whoever signs in where that is. */
  codePlace?: Text
  /** The code that was last shown for this is of no use any more. */
  withdraw?(to: string, purpose: MailPurpose): void
  /** Somebody guesses at codes: until then none is taken for this address. */
  paused?(email: string, until: Date): void
  now?(): number
  /** Who keeps the messaging channels of accounts, as soon as there is somebody. */
  channelHome?(): ChannelHome | null
  /** The same for their templates for presentations. */
  templateHome?(): TemplateHome | null
  /** Holds the skills and cases that it publishes; none without it. */
  resourcesRoot?: string
  /** Instead of the usual ones, each of which keeps a processor busy for a while. */
  passwords?: Passwords
  /** Instead of the system's resolver. */
  lookUp?: LookUp
  log: Pick<Console, 'error'>
}

/** Who answers for the device of this computer. */
export interface DeviceHomes {
  channels: ChannelHome
  templates: TemplateHome
}

export interface Service {
  app: CloudApp
  store: Store
  fail: ForceFailure
  /** Takes what wants to become a WebSocket. */
  upgrade(...asked: Parameters<Relay['upgrade']>): Promise<void>
  close(): Promise<void>
}

/** Everything behind the listener. It takes its time to load, so it is asked for late. */
export async function startService(options: ServiceOptions): Promise<Service> {
  const { dir, pageOrigins, version, shareOrigin, deliver, withdraw, paused, now = Date.now, lookUp, log } = options
  const { channelHome = () => null, templateHome = () => null, codePlace = CODE_OVER_PAGE } = options
  const { passwords = createPasswords() } = options
  const resourcesIn = (name: string) => options.resourcesRoot && path.join(options.resourcesRoot, name)
  const store = openStore(dir)
  const accounts = createAccounts(store)
  const logins = createLogins(store, now)
  const mailCodes = createMailCodes({ store, now, deliver, place: codePlace, withdraw, paused })
  const projects = createProjects(store, now)
  const relayCredentials = createRelayCredentials(store)
  let relay: Relay | null = null

  const app = createApp()
  answerFailures(app, log)
  keepAnswersInert(app)
  refuseStrangers(app, pageOrigins)
  const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']
  await app.register(cors, { origin: [...pageOrigins], methods, maxAge: 7200 })
  const fail = createForcedFailures(app)
  requireLogin(app, logins)
  // Whoever signs out, is removed or deletes an account is out of all projects at once.
  app.addHook('onResponse', async ({ method }) => {
    if (method !== 'GET') relay?.review()
  })

  serveAccounts(app, { store, accounts, logins, passwords, mailCodes })
  serveFlows(app, { store, accounts, logins, mailCodes, now })
  serveDeviceControl(app, { store, grantKey: loadGrantKey(dir), relayCredentials })
  serveCollaboration(app, { accounts, projects, invitations: createInvitations(store, projects, now) })
  serveModels(app)
  serveChannels(app, channelHome)
  serveSystemCapabilities(app, store)
  servePersonalData(app, store, accounts)
  servePresentationTemplates(app, { findHome: templateHome, uploadFolder: path.join(dir, 'uploads') })
  servePublications(app, { store, origin: shareOrigin, now })
  serveReports(app)
  serveSkillMarket(app, resourcesIn('market-skills'))
  serveTaskHub(app, { store, now, lookUp })
  serveCaseShowcases(app, store, resourcesIn('cases'))
  serveUpdateFeed(app, version)
  await app.ready()

  return {
    app,
    store,
    fail,
    async upgrade(...asked) {
      // All schemas of the protocol come with it, and most people work alone.
      const { createRelay } = await import('./relay.ts')
      relay ??= createRelay({ projects, credentials: relayCredentials, log })
      relay.upgrade(...asked)
    },
    async close() {
      relay?.close()
      await app.close()
      store.close()
    },
  }
}
