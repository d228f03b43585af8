import { inject, provide, ref, type InjectionKey, type Ref } from 'vue'

/** The user's e-mail address as they have typed it, which goes with them from form to form. */
export function useTypedAddress(): Ref<string> {
  return inject(TYPED_ADDRESS, () => ref(''), true)
}

/** For all forms below the calling component. */
export function provideTypedAddress(): void {
  provide(TYPED_ADDRESS, ref(''))
}

const TYPED_ADDRESS: InjectionKey<Ref<string>> = Symbol('typed-address')
