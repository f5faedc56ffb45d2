import type { Bridge } from '#shared/bridge.ts'
import type { FolderListing, PageAsks } from '#shared/shell.ts'

type Child = Node | string | undefined

export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Partial<HTMLElementTagNameMap[K]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), properties)
  made.append(...children.filter(child => child !== undefined))
  return made
}

interface DialogParts {
  dialog: HTMLDialogElement
  body: HTMLElement
  footer: HTMLElement
}

/** Shows a modal dialog until `done` is called or the person presses Escape. */
export function showDialog<T>(
  title: string,
  cancelled: T,
  fill: (parts: DialogParts, done: (answer: T) => void) => void,
) {
  return new Promise<T>(resolve => {
    const heading = element('h2', { id: `shell-dialog-${crypto.randomUUID()}` }, title)
    const body = element('div', { className: 'body' })
    const footer = element('footer')
    const dialog = element('dialog', { className: 'shell-dialog' }, heading, body, footer)
    dialog.setAttribute('aria-labelledby', heading.id)
    const done = (answer: T) => {
      dialog.close()
      // The dialog is still fading out, and must not react any more.
      dialog.inert = true
      dialog.ariaHidden = 'true'
      void Promise.allSettled(dialog.getAnimations().map(({ finished }) => finished)).then(() => dialog.remove())
      resolve(answer)
    }
    dialog.addEventListener('cancel', event => {
      event.preventDefault()
      done(cancelled)
    })
    // Otherwise the page's shortcuts would run beneath the dialog, and the page's own dialogs would close because of a
    // press outside them.
    for (const name of ['keydown', 'keyup', 'pointerdown', 'mousedown', 'click', 'focusin']) {
      dialog.addEventListener(name, event => event.stopPropagation())
    }
    fill({ dialog, body, footer }, done)
    document.body.append(dialog)
    dialog.showModal()
  })
}

export function showMessage({ title, text, buttons, alone, isRisky }: PageAsks['message']['data']): Promise<number> {
  return showDialog(title, buttons.length - 1, ({ dialog, body, footer }, done) => {
    dialog.classList.toggle('alone', alone)
    const focused = isRisky ? buttons.length - 1 : 0
    const answers = buttons.map((label, index) =>
      element(
        'button',
        { className: index === 0 ? 'main' : '', autofocus: index === focused, onclick: () => done(index) },
        label,
      ),
    )
    body.append(element('p', {}, text))
    // The main answer is drawn last, at the end of the line.
    footer.append(...answers.toReversed())
  })
}

const ICONS = {
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  parent: 'm9 14-5-5 5-5M20 20v-7a4 4 0 0 0-4-4H4',
}

function icon(name: keyof typeof ICONS): Node {
  const template = element('template')
  template.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${ICONS[name]}" /></svg>`
  return template.content
}

/** Whoever presses Enter twice means the same folder, if the second press comes within this time. */
const AGAIN_MS = 500

/** A list of folders, where the system has no chooser of its own. */
export function pickFolder(
  { title, message, start }: PageAsks['folder']['data'],
  bridge: Bridge,
): Promise<string | null> {
  return showDialog<string | null>(title, null, ({ dialog, body, footer }, done) => {
    const path = element('input', { type: 'text', spellcheck: false, autocomplete: 'off', ariaLabel: 'Folder' })
    const list = element('ul', { ariaLabel: 'Folders' })
    const problem = element('p', { className: 'problem', role: 'alert' })
    const row = (label: string, target: string, kind: keyof typeof ICONS) =>
      element(
        'li',
        {},
        element(
          'button',
          {
            type: 'button',
            value: kind === 'folder' ? target : '',
            onclick: ({ detail }) => {
              // This is the second press of a double click, which now hits a folder inside the one that was meant.
              if (kind === 'folder' && detail === 2) return
              // Clicks by keyboard have no count. This is the second Enter, which now hits the way back.
              if (detail === 0 && kind !== led.by && performance.now() < led.until) {
                led.until = performance.now() + AGAIN_MS
                return
              }
              led.by = kind
              void open(target)
            },
          },
          icon(kind),
          element('span', {}, label),
        ),
      )

    /** The kind of row that was pressed last, and until when another Enter is meant for it. */
    const led = { by: 'folder', until: 0 }
    /** The folder that is listed. The path field may already name another one. */
    let shown = start
    let latest = 0
    /**
     * Returns the folder's whole path, or undefined when it can't be opened or another one was requested in the
     * meantime.
     */
    const open = async (folder: string): Promise<string | undefined> => {
      const question = ++latest
      // Set before the list has loaded, so that "Choose" already returns this folder.
      path.value = folder
      try {
        const listing = (await bridge.invoke('shell.listFolders', folder)) as FolderListing
        if (question !== latest) return undefined
        shown = listing.path
        // Keep what was typed in the meantime.
        if (path.value === folder) path.value = listing.path
        problem.textContent = ''
        const separator = listing.path.includes('\\') ? '\\' : '/'
        const inside = listing.path.endsWith(separator) ? listing.path : listing.path + separator
        const hadFocus = list.contains(document.activeElement)
        list.replaceChildren(
          ...(listing.parent === null ? [] : [row('Parent folder', listing.parent, 'parent')]),
          ...listing.drives.map(drive => row(drive, drive, 'folder')),
          ...listing.folders.map(name => row(name, inside + name, 'folder')),
        )
        list.scrollTop = 0
        // The row that was pressed is gone. Somebody who has gone on to "Choose" meanwhile stays there.
        if (hadFocus) {
          led.until = performance.now() + AGAIN_MS
          list.querySelector('button')?.focus()
        }
        return listing.path
      } catch {
        if (question === latest) problem.textContent = 'This folder cannot be opened.'
        return undefined
      }
    }
    const choose = async () => {
      const chosen = await open(path.value)
      if (chosen !== undefined) done(chosen)
    }

    const make = async (name: string) => {
      led.by = 'folder'
      try {
        await open((await bridge.invoke('shell.makeFolder', shown, name)) as string)
      } catch (error) {
        problem.textContent = error instanceof Error ? error.message : String(error)
      }
    }
    const askForName = () => {
      const name = element('input', { type: 'text', spellcheck: false, autocomplete: 'off', ariaLabel: 'New folder' })
      const line = element('li', { className: 'new' }, icon('folder'), name)
      name.addEventListener('keydown', event => {
        if (event.key === 'Enter' && name.value.trim() !== '') void make(name.value.trim())
        if (event.key !== 'Escape') return
        // Escape removes the line for the new folder instead of closing the dialog.
        event.preventDefault()
        line.remove()
        newFolder.focus()
      })
      list.querySelector('.new')?.remove()
      list.prepend(line)
      list.scrollTop = 0
      name.focus()
    }

    path.addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey) void open(path.value)
    })
    dialog.addEventListener('keydown', event => {
      if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
        event.preventDefault()
        // With the keyboard on a folder, people mean that one, and not the one in which it is.
        if (event.target instanceof HTMLButtonElement && event.target.value) path.value = event.target.value
        void choose()
      }
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      const places = [path, ...list.querySelectorAll('button')]
      const at = places.indexOf(document.activeElement as HTMLInputElement)
      if (step === undefined || at === -1) return
      event.preventDefault()
      places[at + step]?.focus()
    })

    const newFolder = element('button', { className: 'aside', onclick: askForName }, 'New folder')
    body.append(...(message && message !== title ? [element('p', {}, message)] : []), path, list, problem)
    footer.append(
      newFolder,
      element('button', { onclick: () => done(null) }, 'Cancel'),
      element('button', { className: 'main', onclick: () => void choose() }, 'Choose'),
    )
    void open(start)
  })
}
