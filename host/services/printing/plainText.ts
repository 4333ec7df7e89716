/** Customers write the remarks: their text must not reach a printer as a command. Line feeds stay. */
export const withoutCommands = (text: string) => text.replace(/[\0-\x09\x0b-\x1f\x7f-\x9f]/g, '')
