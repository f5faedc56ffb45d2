import type { CSSProperties } from 'react'

/** The number of tag colours in the style sheet. */
const COLOURS = 8

/** Must never change, so that tags keep their colours. */
export function hashTag(tag: string): number {
  let hash = 0
  for (let index = 0; index < tag.length; index++) hash = (hash * 31 + tag.charCodeAt(index)) >>> 0
  return hash % COLOURS
}

/** Returns the `background` of a small dot. */
export function tagDotColor(tag: string): string {
  return `var(--color-tag-${hashTag(tag)})`
}

/** Returns the `style` of a chip with the tag's name. */
export function tagChipColor(tag: string): CSSProperties {
  const hue = tagDotColor(tag)
  return {
    background: `color-mix(in srgb, ${hue} 15%, transparent)`,
    color: `color-mix(in srgb, ${hue} 45%, var(--foreground))`,
  }
}
