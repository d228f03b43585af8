/*
 * Builds the channel catalogue that the sample page shows in each of its states. Each state lists
 * only what differs from the fixture's catalogue, and most start from NOTHING, whose lists are
 * empty. Names and error texts come in English or Chinese, while ids and states stay the same in
 * both.
 */
import type { ChannelCatalog, ChannelProvider } from '@quillstead/types/channel-records'
import {
  account,
  catalog,
  identity,
  placement,
  provider,
} from '../../../renderer/features/remote-connection/records/channel-records.fixture.ts'

const FEISHU = provider({ configuration_fields: provider().configuration_fields.slice(0, 3) })
/**
 * The id is used twice, for the account and for its placement, and has to match for the two to
 * belong together.
 */
const PRINT = { id: 'print', external_account_ref: 'cli_c3370e58b91f64a2' }
const GALLERY = { id: 'gallery', external_account_ref: 'cli_5d81f0c67ae2b934' }
const NOTHING = { providers: [FEISHU], accounts: [], placements: [], identities: [], bindings: [] }

/** What the channel service knows of Mara, by the state that the page is to show. */
export function sampleCatalog(state: string, isChinese: boolean): ChannelCatalog {
  const name = (english: string, chinese: string) => (isChinese ? chinese : english)
  const studio = account({ display_name: name('Studio Lindqvist', '林奎斯特工作室') })
  const print = account({ ...PRINT, display_name: name('Print orders', '印刷订单') })
  // These are overrides for catalog(), not whole catalogues: what a state leaves out is filled in
  // by the fixture.
  const sets: Record<string, Partial<ChannelCatalog>> = {
    new: NOTHING,
    empty: { ...NOTHING, providers: [] },
    platforms: { ...NOTHING, providers: [...UNRELEASED, FORM] },
    'no-device': {
      ...NOTHING,
      placement_health: { available: false, error_code: 'device_unavailable', retryable: true },
    },
    stopped: { ...NOTHING, accounts: [studio], placements: [placement({ connection_state: 'connecting' })] },
    trouble: {
      ...NOTHING,
      accounts: [studio, print],
      placements: [
        placement({
          connection_state: 'degraded',
          safe_error: name(
            'Feishu or Lark refuses this App ID and secret. Please check both.',
            '飞书或 Lark 拒绝了此 App ID 和密钥，请检查后重试。',
          ),
        }),
        placement({ account_id: PRINT.id }),
      ],
    },
  }
  // A state without an entry, such as the empty one, gets the fullest sample: one account as the
  // fixture makes it, one paused and one revoked, with two people waiting. The revoked one has no
  // placement.
  return catalog(
    sets[state] ?? {
      providers: [FEISHU],
      accounts: [
        studio,
        { ...print, status: 'paused', revision: 5 },
        account({ ...GALLERY, display_name: name('Gallery desk', '画廊前台'), status: 'revoked', revision: 2 }),
      ],
      placements: [placement(), placement({ account_id: PRINT.id, connection_state: 'configured', revision: 6 })],
      identities: [waiting('ou_lin', name('Lin Yue', '林悦'), 12), waiting('ou_zhou', name('Zhou Min', '周敏'), 34)],
      delivery_health: { ...catalog().delivery_health, unresolved_ingresses: 3 },
    },
  )
}

/**
 * Makes somebody who wrote the given number of minutes ago: 12 gives a time 720,000 ms before now.
 * The sender's reference serves as the record's id too, so it must differ between people.
 */
function waiting(sender: string, displayName: string, minutes: number) {
  const time = new Date(Date.now() - minutes * 60_000).toISOString()
  return identity({ id: sender, external_sender_ref: sender, display_name: displayName, created_at: time })
}

/**
 * Stands below sampleCatalog, which can use it because it is called only after the whole module
 * has run. Each entry starts as a copy of FEISHU, so its fields are those of Feishu, and the later
 * spreads replace id, key, name and order.
 */
const UNRELEASED = [
  { id: 'telegram', provider_key: 'channel.telegram', display_name: 'Telegram', order: 2 },
  { id: 'wecom', provider_key: 'channel.wecom', display_name: 'WeCom', order: 3 },
].map((platform): ChannelProvider => ({ ...FEISHU, ...platform, release_state: 'not_released' }))

/** Has a field of each kind. */
const FORM = provider({
  id: 'webhook',
  provider_key: 'channel.webhook',
  display_name: 'Webhook',
  order: 9,
  release_state: 'released',
  configuration_fields: [
    { key: 'connection_mode', kind: 'enum', required: true, sensitive: false, options: ['Polling', 'Socket'] },
    { key: 'base_url', kind: 'string', required: false, sensitive: false, options: [] },
    { key: 'answers_groups', kind: 'boolean', required: true, sensitive: false, options: [] },
    { key: 'allowed_users', kind: 'array', required: false, sensitive: false, options: [] },
    { key: 'token', kind: 'string', required: true, sensitive: true, options: [] },
  ],
})
