import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const file = join(mkdtempSync(join(tmpdir(), 'mensaro-dialogs-')), 'answers.json')

/**
 * Answers the next dialogs in order, in this process and in an application that it starts
 * afterwards: a path, a button's text, or null to dismiss.
 */
export function answerDialogs(...answers: (string | null)[]): void {
  process.env.MENSARO_DIALOG_ANSWERS = file
  writeFileSync(file, JSON.stringify(answers))
}
