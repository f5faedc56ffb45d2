import type { Bridge } from '#shared/bridge.ts'
import type { FolderListing, PageAsks } from '#shared/shell.ts'

function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Partial<HTMLElementTagNameMap[K]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), properties)
  made.append(...children)
  return made
}

/** Shows a modal dialog until `done` is called or the person presses Escape. */
function showDialog<T>(
  title: string,
  cancelled: T,
  fill: (dialog: HTMLDialogElement, done: (answer: T) => void) => void,
) {
  return new Promise<T>(resolve => {
    const heading = element('h2', { id: `shell-dialog-${crypto.randomUUID()}` }, title)
    const dialog = element('dialog', { className: 'shell-dialog' }, heading)
    dialog.setAttribute('aria-labelledby', heading.id)
    const done = (answer: T) => {
      dialog.close()
      dialog.remove()
      resolve(answer)
    }
    dialog.addEventListener('cancel', event => {
      event.preventDefault()
      done(cancelled)
    })
    fill(dialog, done)
    document.body.append(dialog)
    dialog.showModal()
  })
}

export function showMessage({ title, text, buttons, alone }: PageAsks['message']['data']): Promise<number> {
  return showDialog(title, buttons.length - 1, (dialog, done) => {
    dialog.classList.toggle('alone', alone)
    const answers = buttons.map((label, index) =>
      element(
        'button',
        { className: index === 0 ? 'main' : '', autofocus: index === 0, onclick: () => done(index) },
        label,
      ),
    )
    // The main answer stands last, at the end of the line.
    dialog.append(element('p', {}, text), element('div', { className: 'actions' }, ...answers.toReversed()))
  })
}

/** A plain list of folders, where the system has no chooser of its own. */
export function pickFolder({ title, start }: PageAsks['folder']['data'], bridge: Bridge): Promise<string | null> {
  return showDialog<string | null>(title, null, (dialog, done) => {
    const path = element('input', { type: 'text', spellcheck: false, ariaLabel: 'Folder' })
    const list = element('ul', { className: 'shell-folders' })
    const problem = element('p', { role: 'alert' })
    const row = (label: string, target: string) =>
      element('li', {}, element('button', { type: 'button', onclick: () => void open(target) }, label))

    const open = async (folder: string) => {
      try {
        const listing = (await bridge.invoke('shell.listFolders', folder)) as FolderListing
        path.value = listing.path
        problem.textContent = ''
        const separator = listing.path.includes('\\') ? '\\' : '/'
        const inside = listing.path.endsWith(separator) ? listing.path : listing.path + separator
        list.replaceChildren(
          ...(listing.parent === null ? [] : [row('..', listing.parent)]),
          ...listing.folders.map(name => row(name, inside + name)),
        )
        list.scrollTop = 0
      } catch {
        problem.textContent = 'This folder cannot be opened.'
      }
    }
    const choose = async () => {
      await open(path.value)
      if (!problem.textContent) done(path.value)
    }
    path.addEventListener('keydown', event => {
      if (event.key === 'Enter') void open(path.value)
    })
    dialog.append(
      path,
      list,
      problem,
      element(
        'div',
        { className: 'actions' },
        element('button', { onclick: () => done(null) }, 'Cancel'),
        element('button', { className: 'main', onclick: () => void choose() }, 'Choose'),
      ),
    )
    void open(start)
  })
}
