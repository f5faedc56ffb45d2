export { ErrorBoundary, ErrorFallback } from './error-boundary.tsx'
export { errorTracking, trackUnhandledErrors } from './error-tracking.ts'
