/** Draws a QR code, and answers with the source of an image. It is black on white in every theme: phones want it so. */
export async function encodeQrCode(text: string): Promise<string> {
  const { renderSVG } = await import('uqr')
  return `data:image/svg+xml,${encodeURIComponent(renderSVG(text, { border: QUIET_MODULES }))}`
}

/** What has to stay empty around a code, or phones don't find it. */
const QUIET_MODULES = 4
