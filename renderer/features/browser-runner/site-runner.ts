/** The browser runner of this application. It shows web sites, and runs no jobs. */
export const SITE_RUNNER = {
  /** The engine's address of the hosts below `.runner`, where the shell serves it. */
  originTemplate: 'https://{sessionId}.runner.quillstead-preview.invalid/',
  runtimeRelease: 'site-frame@1',
}
