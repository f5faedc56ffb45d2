import youtube from './logos/youtube.svg?raw'
import { createMark } from './mark.tsx'

export const YouTubeMark = createMark(youtube)
