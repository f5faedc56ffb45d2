/** The type of a file, judged by its name. */
export type FileKind = 'image' | 'svg' | 'markdown' | 'html' | 'json' | 'csv' | 'binary' | 'text'

const EXTENSIONS: Record<Exclude<FileKind, 'text'>, string> = {
  image: 'png jpg jpeg gif webp ico bmp',
  svg: 'svg',
  markdown: 'md mdx',
  html: 'html htm',
  json: 'json jsonc',
  csv: 'csv tsv',
  binary:
    'exe dll so dylib wasm zip tar gz bz2 7z rar pdf db sqlite sqlite3 class jar pyc o a lib bin dat pkg dmg iso ' +
    'ttf otf woff woff2 eot mp3 mp4 wav ogg webm mov avi',
}

const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, names]) => names.split(' ').map(name => [name, kind as FileKind])),
)

export function getFileKind(filePath: string): FileKind {
  return KINDS.get(filePath.slice(filePath.lastIndexOf('.') + 1).toLowerCase()) ?? 'text'
}

/** Whether a file is compared as an image, side by side. */
export function isImageForDiff(filePath: string): boolean {
  return ['image', 'svg'].includes(getFileKind(filePath))
}

/** Whether a file can't be compared line by line. */
export function isBinaryForDiff(filePath: string): boolean {
  return getFileKind(filePath) === 'binary' || isImageForDiff(filePath)
}
