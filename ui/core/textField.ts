export type TextField = HTMLInputElement | HTMLTextAreaElement

const notTyped = [
  'button',
  'checkbox',
  'color',
  'file',
  'image',
  'radio',
  'range',
  'reset',
  'submit',
]

export const isTextField = (target: EventTarget | null): target is TextField =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement && !notTyped.includes(target.type))

/** Whether keys pressed here are text. A list to choose from holds a read-only input that takes none. */
export const takesText = (target: EventTarget | null): target is TextField =>
  isTextField(target) && !target.readOnly
