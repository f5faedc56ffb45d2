import type { ImageResult } from './types.ts'

export const IMAGE_MIME_TYPES: Readonly<Partial<Record<string, string>>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
}
export const ALLOWED_IMAGE_EXTENSIONS = Object.keys(IMAGE_MIME_TYPES)

export function toImageResult(bytes: Buffer, extension: string): ImageResult {
  const mimeType = IMAGE_MIME_TYPES[extension] ?? 'application/octet-stream'
  return {
    success: true,
    dataUrl: `data:${mimeType};base64,${bytes.toString('base64')}`,
    mimeType,
    size: bytes.length,
  }
}
