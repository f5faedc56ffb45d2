export { toast, toastFailure, useToast, type ToastOptions } from './toast.ts'
export { Toaster } from './toaster.tsx'
