import type { ChannelProvider } from '@quillstead/types/channel-records'

/** The one messaging platform that devices connect. Pages see it also while there is no device. */
export const CHANNEL_PROVIDER: ChannelProvider = {
  id: 'feishu',
  provider_key: 'channel.feishu',
  display_name: 'Feishu / Lark',
  order: 1,
  // Nobody here can reach the service itself.
  release_state: 'preview',
  setup_mode: 'credentials',
  capabilities: {
    config: true,
    qr_login: true,
    pairing: true,
    accounts: true,
    channel_directory: false,
    multiple_accounts: true,
  },
  configuration_fields: [
    { key: 'domain', kind: 'enum', required: true, sensitive: false, options: ['Feishu', 'Lark'] },
    { key: 'app_id', kind: 'string', required: true, sensitive: false, options: [] },
    { key: 'app_secret', kind: 'string', required: true, sensitive: true, options: [] },
  ],
}
