import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

/** The style sheet's own names, so that `text-small` counts as a size and not as a colour. */
const merge = extendTailwindMerge({
  override: {
    theme: {
      text: ['badge', 'caption', 'small', 'body', 'title', 'page'],
      radius: ['chip', 'control', 'panel', 'dialog'],
      shadow: ['thumb', 'popup', 'dialog'],
    },
  },
})

/** Joins classes; where two set the same thing, the later one wins. */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}
