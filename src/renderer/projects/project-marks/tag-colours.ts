import type { CSSProperties } from 'react'

/** How many colours the style sheet has for tags. */
const COLOURS = 8

/** Stays the same for ever, so that a tag keeps its colour. */
export function hashTag(tag: string): number {
  let hash = 0
  for (let index = 0; index < tag.length; index++) hash = (hash * 31 + tag.charCodeAt(index)) >>> 0
  return hash % COLOURS
}

/** For the `background` of a small dot. */
export function tagDotColor(tag: string): string {
  return `var(--color-tag-${hashTag(tag)})`
}

/** For the `style` of a chip that holds the tag's name. */
export function tagChipColor(tag: string): CSSProperties {
  const hue = tagDotColor(tag)
  return {
    background: `color-mix(in srgb, ${hue} 15%, transparent)`,
    color: `color-mix(in srgb, ${hue} 45%, var(--foreground))`,
  }
}
