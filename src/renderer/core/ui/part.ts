import type { ComponentProps, CSSProperties, ElementType } from 'react'

/**
 * The props of a part of the headless library. `className` and `style` must be plain values, not functions, so that
 * they can be merged with those of the kit.
 */
export type PartProps<T extends ElementType> = Omit<ComponentProps<T>, 'className' | 'style'> & {
  className?: string
  style?: CSSProperties
}
