export { ErrorBoundary, ErrorFallback } from './error-boundary.tsx'
export { trackUnhandledErrors } from './error-tracking.ts'
