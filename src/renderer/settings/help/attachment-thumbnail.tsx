import { X } from 'lucide-react'
import { useCallback } from 'react'

interface AttachmentThumbnailProps {
  file: File
  disabled: boolean
  onRemove: () => void
}

export function AttachmentThumbnail({ file, disabled, onRemove }: AttachmentThumbnailProps) {
  const showPreview = useCallback(
    (image: HTMLImageElement) => {
      const url = URL.createObjectURL(file)
      image.src = url
      return () => URL.revokeObjectURL(url)
    },
    [file],
  )
  return (
    <li className="relative size-14 overflow-hidden rounded-chip ring ring-border-control">
      <img ref={showPreview} alt={file.name} className="size-full object-cover" />
      <button
        type="button"
        aria-label={`Remove ${file.name}`}
        title="Remove"
        disabled={disabled}
        className="absolute inset-0 flex items-center justify-center bg-tooltip/60 text-tooltip-foreground opacity-0 transition-opacity not-disabled:hover:opacity-100 focus-visible:opacity-100 focus-visible:-outline-offset-2"
        onClick={onRemove}
      >
        <X className="size-4" />
      </button>
    </li>
  )
}
