import { inject, type InjectionKey, provide, type Ref } from 'vue'

/** Ends what the agent does. */
export interface WorkStopping {
  /** Nothing when there is nothing to stop here. */
  readonly state: Readonly<Ref<'working' | 'stopping' | undefined>>
  stop(): void
}

const WORK_STOPPING: InjectionKey<WorkStopping> = Symbol('work stopping')

/** Lets everything below the calling component stop it. */
export function provideWorkStopping(stopping: WorkStopping): void {
  provide(WORK_STOPPING, stopping)
}

export function useWorkStopping(): WorkStopping | undefined {
  return inject(WORK_STOPPING, undefined)
}
