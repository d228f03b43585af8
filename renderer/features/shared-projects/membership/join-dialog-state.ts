import { computed, type Ref, shallowRef } from 'vue'

/** Whether the dialog for joining a project is open, and with what. */
export interface JoinDialogState {
  readonly opened: Readonly<Ref<boolean>>
  /** The invitation that it begins with, if there is one. */
  readonly address: Readonly<Ref<string | undefined>>
  /** Grows each time: every one is a new dialog. */
  readonly revision: Readonly<Ref<number>>
  show(address?: string): void
  dismiss(): void
}

export function createJoinDialogState(): JoinDialogState {
  const state = shallowRef<{ isOpen: boolean; address?: string; revision: number }>({ isOpen: false, revision: 0 })
  return {
    opened: computed(() => state.value.isOpen),
    address: computed(() => state.value.address),
    revision: computed(() => state.value.revision),
    show: (address) => void (state.value = { isOpen: true, address, revision: state.value.revision + 1 }),
    dismiss: () => void (state.value = { isOpen: false, revision: state.value.revision }),
  }
}

/** The one dialog of the window. Whoever wants to join opens it here. */
export const sharedProjectJoinDialog = createJoinDialogState()
