import google from './logos/google.svg?raw'
import { createMark } from './mark.tsx'

export const GoogleMark = createMark(google)
