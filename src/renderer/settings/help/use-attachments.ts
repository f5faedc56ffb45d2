import { useRef, useState, type ChangeEvent, type ClipboardEvent, type DragEvent } from 'react'

interface Attachment {
  /** Tells apart pictures with the same name, such as two pasted ones. */
  id: number
  file: File
}

const isImage = ({ type }: { type: string }) => type.startsWith('image/')
const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** Pictures that are chosen, pasted or dropped. */
export function useAttachments() {
  const [attachments, setAttachments] = useState<Attachment[]>([])
  /** The pointer also enters and leaves the elements inside, so only a count tells whether it is still over them. */
  const [entered, setEntered] = useState(0)
  const count = useRef(0)
  const fileInput = useRef<HTMLInputElement>(null)

  const add = (files: File[]) =>
    setAttachments(before => [...before, ...files.map(file => ({ id: (count.current += 1), file }))])

  return {
    attachments,
    isDraggingOver: entered > 0,
    fileInput,
    removeAttachment: (index: number) => setAttachments(before => before.toSpliced(index, 1)),
    openFilePicker: () => fileInput.current?.click(),
    handleFileInputChange: ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
      add([...(currentTarget.files ?? [])])
      // Otherwise the same file could not be chosen again.
      currentTarget.value = ''
    },
    /** The text of the paste still goes into the field. */
    handlePaste: ({ clipboardData }: ClipboardEvent) => add([...clipboardData.files].filter(isImage)),
    dropTarget: {
      onDragEnter: (event: DragEvent) => {
        if (hasFiles(event)) setEntered(before => before + 1)
      },
      onDragLeave: (event: DragEvent) => {
        if (hasFiles(event)) setEntered(before => Math.max(0, before - 1))
      },
      onDragOver: (event: DragEvent) => event.preventDefault(),
      onDrop: (event: DragEvent) => {
        event.preventDefault()
        setEntered(0)
        add([...event.dataTransfer.files].filter(isImage))
      },
    },
  }
}
