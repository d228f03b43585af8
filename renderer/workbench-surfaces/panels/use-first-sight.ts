import { type Directive, onScopeDispose } from 'vue'

/** A directive whose function is called when its element first comes into view. */
export function useFirstSight(): Directive<HTMLElement, () => void> {
  const expected = new WeakMap<Element, () => void>()
  const observer = new IntersectionObserver((sights) => {
    for (const { target, isIntersecting } of sights) {
      if (!isIntersecting) continue
      observer.unobserve(target)
      expected.get(target)?.()
    }
  })
  onScopeDispose(() => observer.disconnect())
  return {
    mounted(element, { value }) {
      expected.set(element, value)
      observer.observe(element)
    },
    beforeUnmount: (element) => observer.unobserve(element),
  }
}
