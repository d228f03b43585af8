// For tools that can't read components themselves, such as the linter. The type check does.
declare module '*.vue' {
  import type { Component } from 'vue'

  const component: Component
  export default component
}
