/** A messaging platform's logo, which is drawn in the colour of the text beside it. */
export interface ChannelPlatformLogo {
  viewBox: string
  paths: readonly { d: string; fillRule?: 'evenodd'; clipRule?: 'evenodd' }[]
}

export function resolveChannelPlatformLogo(platformId: string): ChannelPlatformLogo | null {
  return LOGOS.get(platformId) ?? null
}

/** What stands for a platform without a logo. */
export function channelPlatformGlyph(platformId: string): string {
  return GLYPHS.get(platformId) ?? platformId.charAt(0).toUpperCase()
}

const GLYPHS: ReadonlyMap<string, string> = new Map([
  ['wecom', '企'],
  ['wecom_callback', '企'],
  ['slack', 'S'],
  ['webhook', 'W'],
  ['email', '@'],
])

const LOGOS: ReadonlyMap<string, ChannelPlatformLogo> = new Map([
  [
    'feishu',
    {
      viewBox: '0 0 48 48',
      paths: [
        {
          d: 'M9.9 5h18.3c3.6 3.1 6 7.9 7 11c-2.6 1.4-5 3.6-7.5 6.5C23.4 14.6 15.6 9.3 9.9 5Z',
        },
        {
          d: 'M17.4 29.4c4.5 0 8.8-2 12.1-5.7c7-7.8 12.3-7.4 16.5-5.4c-5.7 3.3-4.1 10.8-9.6 16.9c-5 1-11.4-1-19-5.8Z',
        },
        {
          d: 'M2 16.5c5.7 8 13.2 14.4 20 17.8c4.6 2.3 8.6 3.1 12.3 2.7C29.5 41.3 24.5 43 19 43C11.9 43 5.8 39.5 2 36.3Z',
        },
      ],
    },
  ],
])
