export { useZoom } from './use-zoom.ts'
export { ZoomBar } from './zoom-bar.tsx'
