/** The product's pigments, flat and opaque, so that avatars look the same on every theme. */
export const VERDIGRIS = '#167d68'
export const VERDIGRIS_DEEP = '#13594d'
export const VERDIGRIS_LIGHT = '#5fae9a'
export const MARIGOLD = '#f4b93c'
export const AZURITE = '#2d5196'
export const CORAL = '#f08a6c'
export const MINT = '#a4e3cb'
export const PAPER = '#fbfcfa'
export const INK = '#1b2727'

/** The pigments thinned with paper. */
export const PALE_VERDIGRIS = '#d3ebe4'
export const PALE_MARIGOLD = '#fbe5b4'
export const PALE_AZURITE = '#cddaf0'
export const PALE_CORAL = '#fad6ca'
export const SAND = '#ebe3d6'

export interface Skin {
  skin: string
  shade: string
}

export const SKINS: [Skin, ...Skin[]] = [
  { skin: '#f7d9c0', shade: '#e0a585' },
  { skin: '#ecbd95', shade: '#c98a60' },
  { skin: '#d09a6b', shade: '#a66b42' },
  { skin: '#b07a52', shade: '#85522f' },
  { skin: '#8f5d3f', shade: '#643c25' },
]

export const DARK_HAIRS: [string, ...string[]] = [INK, '#3d2b23', '#5f3a24']
export const HAIRS: [string, ...string[]] = [...DARK_HAIRS, '#a85a32', '#d99a45', '#9aa5a1']
