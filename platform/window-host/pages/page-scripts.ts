import isolatedWorld from '../in-page/isolated-world.ts?script'
import pageWorld from '../in-page/page-world.ts?script'
import type { PageWorldSettings } from '../in-page/wire.ts'

/** What runs in every document before the page's own scripts, as text. */
export interface PageScripts {
  isolated(): string
  /** Hands the application's page script its messages. */
  forPage(pageScript: string): string
}

export interface PageScriptsDependencies {
  /** Where the engine has the application's own pages. */
  applicationRoots(): string[]
  environment(): Record<string, string | undefined>
}

export function createPageScripts({ applicationRoots, environment }: PageScriptsDependencies): PageScripts {
  return {
    isolated: () => `(() => {
      ${isolatedWorld}
      exported.startIsolatedWorld(${JSON.stringify(applicationRoots())})
    })()`,
    forPage(pageScript) {
      const settings: PageWorldSettings = {
        applicationRoots: applicationRoots(),
        platform: process.platform,
        env: environment(),
      }
      return `(() => {
        ${pageWorld}
        exported.startPageWorld(${JSON.stringify(settings)}, (messages) => { ${pageScript}\n })
      })()`
    },
  }
}
