import { createElement, use, type ComponentType } from 'react'

// oxlint-disable-next-line typescript/no-explicit-any -- any component, whatever its properties
type AnyComponent = ComponentType<any>

/** By component made with `lazily`: returns the promise of its code, or undefined once the code has loaded. */
const loaders = new WeakMap<AnyComponent, () => Promise<void> | undefined>()

/** A component whose code is loaded when it is first shown: `lazily(() => import('./page.tsx'), 'Page')`. */
export function lazily<M, K extends keyof M>(load: () => Promise<M>, name: K): Extract<M[K], AnyComponent> {
  let component: AnyComponent | undefined
  let loading: Promise<void> | undefined
  /** The promise that a rendering has waited for. React requires `use` to be called with it in later renderings too. */
  let awaited: Promise<void> | undefined
  const fetch = () => {
    if (component) return undefined
    return (loading ??= load().then(module => void (component = module[name] as AnyComponent)))
  }
  // React's own `lazy` also suspends when the code has loaded already, which delays the component by 300 ms.
  const Lazy = (props: object) => {
    const code = fetch() ?? awaited
    awaited = code
    if (code) use(code)
    return component && createElement(component, props)
  }
  loaders.set(Lazy, fetch)
  return Lazy as Extract<M[K], AnyComponent>
}

/** Starts loading a component's code. Returns a promise, or undefined when the code has loaded already. */
export function preload(component: AnyComponent): Promise<void> | undefined {
  return loaders.get(component)?.()
}
