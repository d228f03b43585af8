import { expect, test } from 'vitest'
import { stableLegacyRuntimeScopeId, stablePathId, stableRuntimeScopeId } from './workspace-identifiers.ts'

// Conversations are bound to these values: should one change, users lose their workspaces.
test('ids stay what they have always been for a folder', () => {
  for (const form of ['/home/ada/notes', '/home/ada/./notes/']) {
    expect(stablePathId('workspace', form)).toBe('workspace-vIkkNa4K-7WvpRbNu8nbt2_JSyzQkDTJ')
    expect(stableRuntimeScopeId(form)).toBe('92d699cd-1878-8c7d-ab0d-d7979dfd4df8')
    expect(stableLegacyRuntimeScopeId(form)).toBe('19e5971b-90c8-84a6-8f9a-6777d6f07c0a')
  }
})
