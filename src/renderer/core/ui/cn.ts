import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

/** The style sheet's own names. Without them, `text-small` would be taken for a colour instead of a size. */
const merge = extendTailwindMerge({
  override: {
    theme: {
      text: ['badge', 'caption', 'small', 'body', 'title', 'page'],
      radius: ['chip', 'control', 'panel', 'dialog'],
      shadow: ['thumb', 'popup', 'dialog'],
    },
  },
})

/** Joins class names. If two set the same property, the later one wins. */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}
