// For the linter, which can't read components itself. The type check of the page does.
declare module '*.vue' {
  import type { DefineComponent } from 'vue'

  const component: DefineComponent
  export default component
}
