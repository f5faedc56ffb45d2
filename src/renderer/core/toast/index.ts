export { toast, toastFailure } from './toast.ts'
export { Toaster } from './toaster.tsx'
