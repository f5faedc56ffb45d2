import type { ComponentProps, CSSProperties, ElementType } from 'react'

/**
 * The properties of a headless part. Its classes and styles are plain values here and never functions, so that the
 * kit's and the caller's can be joined.
 */
export type PartProps<T extends ElementType> = Omit<ComponentProps<T>, 'className' | 'style'> & {
  className?: string
  style?: CSSProperties
}
