import { statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { chineseLocale } from './locale'
import { onPath } from './onPath.js'
import { powershell } from './powershell'

export interface MessageBox {
  type?: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons?: string[]
  defaultId?: number
  /** The answer when the box is closed without a choice. */
  cancelId?: number
}

export interface FileDialog {
  title?: string
  /** A proposed file name, a folder, or both. */
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
}

/** A program that shows one dialog and prints the answer; nothing printed means dismissed. */
export interface Command {
  program: string
  args: string[]
  env?: NodeJS.ProcessEnv
  /** What the program says by its exit code instead; any other code but 0 is a failure. */
  answers?: Record<number, string>
}

// The first window of a process that was started hidden stays hidden, so an invisible one goes
// first; as the owner it also keeps the dialog above a full-screen till.
const windowsOwner = `
  Add-Type -AssemblyName System.Windows.Forms, System.Drawing
  [Windows.Forms.Application]::EnableVisualStyles()
  $owner = New-Object Windows.Forms.Form -Property @{
    TopMost = $true; ShowInTaskbar = $false; Opacity = 0; StartPosition = 'CenterScreen' }
  $owner.Show(); $owner.Hide(); $owner.Show(); $owner.Activate()`

const windowsBox = `${windowsOwner}
  $form = New-Object Windows.Forms.Form -Property @{
    Text = $in.title; TopMost = $true; FormBorderStyle = 'FixedDialog'
    MinimizeBox = $false; MaximizeBox = $false; StartPosition = 'CenterScreen'
    AutoSize = $true; AutoSizeMode = 'GrowAndShrink'
    Font = New-Object Drawing.Font 'Microsoft YaHei UI', 10 }
  $rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{
    FlowDirection = 'TopDown'; WrapContents = $false; AutoSize = $true
    Padding = New-Object Windows.Forms.Padding 16 }
  $rows.Controls.Add((New-Object Windows.Forms.Label -Property @{
    Text = $in.text; UseMnemonic = $false; AutoSize = $true
    MaximumSize = New-Object Drawing.Size 560, 0 }))
  $bar = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true }
  foreach ($name in $in.buttons) {
    $button = New-Object Windows.Forms.Button -Property @{ Text = $name; AutoSize = $true }
    $button.Add_Click({ $this.FindForm().Tag = $this.Text; $this.FindForm().Close() })
    $bar.Controls.Add($button)
  }
  $rows.Controls.Add($bar)
  $form.Controls.Add($rows)
  $form.AcceptButton = $form.ActiveControl = $bar.Controls[$in.defaultId]
  [void]$form.ShowDialog($owner)
  $form.Tag`

const windowsFile = `${windowsOwner}
  $dialog = New-Object "Windows.Forms.$($in.kind)FileDialog" -Property @{
    Title = $in.title; FileName = $in.name; InitialDirectory = $in.folder; Filter = $in.filter }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileName }`

/** A macOS script in JavaScript; a dismissed dialog raises there, and answers nothing here. */
const osascript = (body: string, input: unknown): Command => ({
  program: 'osascript',
  args: [
    '-l',
    'JavaScript',
    '-e',
    `function run([json]) {
      const input = JSON.parse(json)
      const app = Application.currentApplication()
      app.includeStandardAdditions = true
      app.activate()
      try { ${body} } catch (error) { if (error.errorNumber !== -128) throw error; return '' }
    }`,
    JSON.stringify(input),
  ],
})

// The exit codes of yad for a closed dialog, and those that we give its buttons: away from its codes
// for failures, and odd where a file that was marked must not count.
const CLOSED = 252
const CANCELLED = 253
const FIRST_BUTTON = 10

/** In a Wayland session only X11 keeps a dialog on top: one click beside it would hide the question. */
const yadEnvironment = () => ({ ...chineseLocale(), GDK_BACKEND: 'x11,*' })

export function boxCommand(box: MessageBox): Command | undefined {
  const { type = 'info', title, buttons = ['确定'], defaultId = 0 } = box
  const text = [box.message, box.detail].filter(Boolean).join('\n\n')
  if (process.platform === 'win32')
    return powershell(windowsBox, { title, text, buttons, defaultId })
  if (process.platform === 'darwin')
    return osascript(
      `return app.displayDialog(input.text, { withTitle: input.title, buttons: input.buttons,
        defaultButton: input.defaultId + 1, withIcon: input.icon }).buttonReturned`,
      { title, text, buttons, defaultId, icon: type === 'error' ? 'stop' : 'note' },
    )
  const yad = onPath('yad')
  const buttonArguments = buttons.map(
    (button, index) => `--button=${button}:${FIRST_BUTTON + index}`,
  )
  if (yad)
    return {
      program: yad,
      args: [
        `--title=${title}`,
        `--text=${text}`,
        '--no-markup',
        `--image=dialog-${type === 'info' ? 'information' : type}`,
        '--on-top',
        '--center',
        '--width=480',
        // The height of a box that can be resized is that of its narrowest form.
        '--fixed',
        // Enter presses the first.
        ...buttonArguments.splice(defaultId, 1),
        ...buttonArguments,
      ],
      env: yadEnvironment(),
      answers: {
        ...Object.fromEntries(buttons.map((button, index) => [FIRST_BUTTON + index, button])),
        [CLOSED]: '',
      },
    }
}

/** The folder and the name that a dialog starts with. */
function startPlace(path = '') {
  const folder = statSync(path, { throwIfNoEntry: false })?.isDirectory()
  if (folder) return { folder: path, name: '' }
  return { folder: isAbsolute(path) ? dirname(path) : '', name: basename(path) }
}

export function fileCommand(kind: 'Open' | 'Save', options: FileDialog): Command | undefined {
  const { title = kind === 'Open' ? '选择文件' : '保存文件', filters = [] } = options
  const { folder, name } = startPlace(options.defaultPath)
  const patterns = filters.map((filter) => ({
    label: filter.name,
    globs: filter.extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)),
  }))
  if (process.platform === 'win32')
    return powershell(windowsFile, {
      kind,
      title,
      folder,
      name,
      filter: patterns.map(({ label, globs }) => `${label}|${globs.join(';')}`).join('|'),
    })
  if (process.platform === 'darwin') {
    const extensions = filters.flatMap((filter) => filter.extensions)
    return osascript(
      `const place = input.folder ? { defaultLocation: Path(input.folder) } : {}
      return (input.kind === 'Open'
        ? app.chooseFile({ withPrompt: input.title, ...place,
            ...(input.types.length ? { ofType: input.types } : {}) })
        : app.chooseFileName({ withPrompt: input.title, defaultName: input.name, ...place })
      ).toString()`,
      { kind, title, folder, name, types: extensions.includes('*') ? [] : extensions },
    )
  }
  const yad = onPath('yad')
  if (yad)
    return {
      program: yad,
      args: [
        '--file',
        ...(kind === 'Save' ? ['--save', '--confirm-overwrite=文件已存在，要替换吗？'] : []),
        `--title=${title}`,
        '--on-top',
        '--center',
        `--button=取消:${CANCELLED}`,
        '--button=确定:0',
        '--width=800',
        '--height=560',
        `--filename=${folder ? join(folder, '/', name) : name}`,
        ...patterns.map(({ label, globs }) => `--file-filter=${label} | ${globs.join(' ')}`),
      ],
      env: yadEnvironment(),
      answers: { [CLOSED]: '', [CANCELLED]: '' },
    }
}
