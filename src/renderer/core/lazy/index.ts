import { createElement, use, type ComponentType } from 'react'

// oxlint-disable-next-line typescript/no-explicit-any -- any component, whatever its properties
type AnyComponent = ComponentType<any>

/** What each component made by `lazily` still waits for; undefined once its code is there. */
const loaders = new WeakMap<AnyComponent, () => Promise<void> | undefined>()

/** A component whose code is fetched when it is first shown: `lazily(() => import('./page.tsx'), 'Page')`. */
export function lazily<M, K extends keyof M>(load: () => Promise<M>, name: K): Extract<M[K], AnyComponent> {
  let component: AnyComponent | undefined
  let loading: Promise<void> | undefined
  /** What some view had to wait for. React wants to be asked for it in each later rendering, too. */
  let awaited: Promise<void> | undefined
  const fetch = () => {
    if (component) return undefined
    return (loading ??= load().then(module => void (component = module[name] as AnyComponent)))
  }
  // React's own `lazy` waits also for code that is there already, and then draws 300 ms late.
  const Lazy = (props: object) => {
    const code = fetch() ?? awaited
    awaited = code
    if (code) use(code)
    return component && createElement(component, props)
  }
  loaders.set(Lazy, fetch)
  return Lazy as Extract<M[K], AnyComponent>
}

/** Begins to fetch a component's code. Returns what to wait for, or undefined when it can be drawn at once. */
export function preload(component: AnyComponent): Promise<void> | undefined {
  return loaders.get(component)?.()
}
