import type { HostApp, HostSchemes } from '../host/desktop-host.ts'

type SchemeHandler = Parameters<HostSchemes['handle']>[1]

export interface ProtocolInstallerDependencies {
  app: Pick<HostApp, 'setName'>
  appName: string
  schemes: Pick<HostSchemes, 'handle'>
  handlers: { application: SchemeHandler; preview: SchemeHandler; avatar: SchemeHandler; attachment: SchemeHandler }
}

export interface ProtocolInstaller {
  /** Installs the handlers once; later calls change nothing. */
  registerWindowProtocolsForStartup(): { registered: boolean }
}

export function createProtocolInstaller({
  app,
  appName,
  schemes,
  handlers,
}: ProtocolInstallerDependencies): ProtocolInstaller {
  let registered = false

  return {
    registerWindowProtocolsForStartup() {
      if (registered) return { registered: false }
      app.setName(appName)
      for (const product of ['quillstead', 'tavel']) {
        schemes.handle(product, handlers.application)
        schemes.handle(`${product}-preview`, handlers.preview)
        schemes.handle(`${product}-avatar`, handlers.avatar)
        schemes.handle(`${product}-attachment`, handlers.attachment)
      }
      registered = true
      return { registered: true }
    },
  }
}
