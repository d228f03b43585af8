import type { HostPage } from '../../shell/host/desktop-host.ts'

/** Answers the next questions for a file. They are asked only where there is a display. */
export async function chooseFileIn(page: HostPage, file: string): Promise<void> {
  const { session } = await (page as EnginePage).evaluateAside('0')
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [file], backendNodeId })
  })
}

/** The contract of windows doesn't know how files are chosen: only the host itself reaches the engine. */
interface EnginePage extends HostPage {
  evaluateAside(expression: string): Promise<{ session: EngineSession }>
}

interface EngineSession {
  send(method: string, parameters: object): Promise<unknown>
  on(event: 'Page.fileChooserOpened', listener: (event: { backendNodeId: number }) => void): () => void
}
