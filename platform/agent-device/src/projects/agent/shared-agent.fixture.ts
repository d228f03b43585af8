import {
  createTestModelProvider,
  type TestModelProvider,
  type TestModelProviderOptions,
} from '@quillstead/test-model-provider/server'
import { onTestFinished } from 'vitest'
import type { TestHome } from '../home/home.fixture.ts'
import { startKeptAgent } from './kept-agent.fixture.ts'

/** Has an agent work in a project, whose model plays a script. */
export async function addAgent(
  shared: TestHome,
  turns?: TestModelProviderOptions['turns'],
): Promise<TestModelProvider> {
  const provider = await createTestModelProvider({ format: 'openai', turns })
  const loop = startKeptAgent(shared.device, shared, provider.baseUrl)
  onTestFinished(async () => {
    await loop.close()
    await provider.close()
  })
  return provider
}
