import { File, Image } from 'lucide-react'

import { cn } from '../../core/ui/index.ts'
import { EXTENSION_MAP, FILENAME_MAP, IMAGE_ICON_META } from './logos.ts'

interface FileIconProps {
  filename: string
  /** Only applies to images and unknown files. Language logos keep their colours. */
  className?: string
  /** Size in pixels. */
  size?: number
}

/** In smaller icons, the label with the image format would be unreadable. */
const SIZE_WITH_BADGE = 16

/** The icon for a file's type, judged by its name. It is hidden from screen readers, so use it beside the name. */
export function FileIcon({ filename, className, size = 12 }: FileIconProps) {
  const dot = filename.lastIndexOf('.')
  const extension = dot === -1 ? '' : filename.slice(dot + 1).toLowerCase()
  const logo = FILENAME_MAP.get(filename) ?? EXTENSION_MAP.get(extension)
  if (logo) {
    return (
      <svg
        viewBox="0 0 24 24"
        width={size}
        height={size}
        fill={logo.colour ?? 'currentColor'}
        className="shrink-0"
        aria-hidden
      >
        <path d={logo.path} />
      </svg>
    )
  }
  const picture = IMAGE_ICON_META.get(extension)
  if (!picture)
    return <File size={size} className={cn('shrink-0', className ?? 'text-foreground-passive')} aria-hidden />
  return (
    <span title={`${picture.label} image`} style={{ color: picture.colour }} className="relative inline-flex shrink-0">
      <Image size={size} className={className} aria-hidden />
      {size >= SIZE_WITH_BADGE && (
        <span
          aria-hidden
          className="absolute -right-1 -bottom-1 rounded-[2px] bg-background-1 px-px text-[6px] leading-none font-medium"
        >
          {picture.label.slice(0, 3)}
        </span>
      )}
    </span>
  )
}
