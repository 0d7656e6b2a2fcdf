/*
 * Shows native dialogs by running a program of the platform: osascript, PowerShell, or zenity and
 * its substitutes. Each exported function puts its request into a Question and hands it to ask,
 * which tries the programs from dialogPrograms in order through run. Exit codes and error output
 * become an Outcome there, and ask turns that into text, null for a cancel, or an exception. The
 * question travels as arguments, or on Windows in an environment variable.
 */
import { execFile } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { FileType } from './types'

export interface PickOptions {
  title: string
  folder?: string
  types?: readonly FileType[]
}

export interface SaveOptions {
  title?: string
  /** A name, or a whole path. */
  suggestedPath: string
  types?: readonly FileType[]
}

/** The native dialog for opening several files. None when the user cancelled. */
export async function pickFiles({ title, folder, types = [] }: PickOptions): Promise<string[]> {
  // The slash at the end makes zenity open inside the folder: /a becomes /a/. Without it, the
  // folder would be an entry selected in its parent.
  const chosen = await ask({ kind: 'open', title, path: folder && join(folder, '/'), types })
  return chosen?.split('\n').filter(path => path !== '') ?? []
}

/** The native Save dialog; it asks before a file is replaced. Null when the user cancelled. */
export async function saveAs({
  title = 'Save',
  suggestedPath,
  types = [],
}: SaveOptions): Promise<string | null> {
  // When this variable is set no dialog appears. A folder is joined with the suggested file name;
  // anything else, even a path that stat cannot find, is taken as the file.
  const scripted = process.env.TOVU_SAVE_PATH
  if (scripted) {
    const isFolder = await stat(scripted).then(
      found => found.isDirectory(),
      () => false,
    )
    return isFolder ? join(scripted, basename(suggestedPath)) : scripted
  }
  return (await ask({ kind: 'save', title, path: suggestedPath, types })) || null
}

/** Tells of a failure when no page can. */
export async function showError(title: string, text: string): Promise<void> {
  // Logged first, so the message is left somewhere even when no dialog can be shown; that second
  // failure is swallowed.
  console.error(`${title}: ${text}`)
  await ask({ kind: 'error', title, text, types: [] }).catch(() => {})
}

export interface Choice {
  title: string
  text: string
  yes: string
  no: string
  /** Takes the dialog away when its question is settled otherwise. */
  over?: AbortSignal
}

/** A question for when no page can ask it. */
export async function confirm({ over, ...choice }: Choice): Promise<boolean> {
  // Only null means no, so a cancel and an abort through over both give false. A dialog that
  // cannot be shown throws instead.
  return (await ask({ kind: 'choice', types: [], ...choice }, over)) !== null
}

/**
 * One shape for all kinds: path serves open and save, text serves error and choice, and yes and no
 * serve choice alone.
 */
interface Question {
  kind: 'open' | 'save' | 'error' | 'choice'
  title: string
  path?: string
  text?: string
  yes?: string
  no?: string
  types: readonly FileType[]
}

/** What the dialog program printed; null when the user cancelled. */
async function ask(question: Question, over?: AbortSignal): Promise<string | null> {
  const tried: string[] = []
  // Only a missing program leads on to the next. A cancel ends the loop, or the user would be
  // asked again by another program.
  for (const [program, args] of await dialogPrograms(question)) {
    const { missing, cancelled, output, problem } = await run(program, args, question, over)
    if (missing) tried.push(program)
    else if (problem) throw new Error(`The dialog could not be shown: ${problem}`)
    else return cancelled ? null : output
  }
  throw new Error(`No program for file dialogs was found. Install ${tried.join(' or ')}.`)
}

interface Outcome {
  missing: boolean
  cancelled: boolean
  output: string
  problem?: string
}

function run(program: string, args: string[], question: Question, signal?: AbortSignal): Promise<Outcome> {
  // The PowerShell script reads its question from this variable, so titles and paths need no
  // quoting on a command line.
  const env = process.platform === 'win32' ? { ...process.env, TOVU_DIALOG: json(question) } : process.env
  // This promise does not reject: every failure is told through the Outcome.
  return new Promise(done => {
    execFile(program, args, { env, signal, maxBuffer: 1 << 24 }, (error, stdout, stderr) => {
      // A missing program and an abort also set error, and with it cancelled. That is why ask
      // looks at missing and problem first.
      done({
        missing: error?.code === 'ENOENT',
        cancelled: error !== null,
        output: stdout.replace(/\r?\n$/, ''),
        // These programs answer a missing screen as they answer "cancelled".
        problem: /.*(?:cannot open display|could not connect to display|failed to open display).*/i.exec(
          stderr,
        )?.[0],
      })
    })
  })
}

async function dialogPrograms(question: Question): Promise<[program: string, args: string[]][]> {
  if (process.platform === 'darwin')
    return [['osascript', ['-l', 'JavaScript', '-e', macScript, json(question)]]]
  if (process.platform === 'win32') return [['powershell', ['-NoProfile', '-STA', '-Command', windowsScript]]]
  // In order of preference. The third program is added for errors alone, as it is used just to
  // show a text.
  return [
    ['zenity', await zenityArgs(question)],
    ['kdialog', kdialogArgs(question)],
    ...(question.kind === 'error'
      ? [['xmessage', ['-center', question.text ?? '']] as [string, string[]]]
      : []),
  ]
}

/**
 * Splits the path for the macOS and Windows scripts: /home/me/film.mp4 gives the folder /home/me
 * and the name film.mp4. A bare name gives the folder ".", which is why both scripts use only an
 * absolute folder.
 */
const json = (question: Question) =>
  JSON.stringify({ ...question, folder: dirname(question.path ?? ''), name: basename(question.path ?? '') })

/** Patterns that match either case, since these programs tell them apart. */
function patterns({ extensions }: FileType): string {
  if (extensions.length === 0) return '*'
  // A character without case stays as it is: mp4 becomes *.[mM][pP]4.
  const eitherCase = (letter: string) =>
    letter.toLowerCase() === letter.toUpperCase()
      ? letter
      : `[${letter.toLowerCase()}${letter.toUpperCase()}]`
  return extensions.map(extension => `*.${[...extension].map(eitherCase).join('')}`).join(' ')
}

async function zenityArgs(question: Question): Promise<string[]> {
  const { kind, title, path, text, yes, no, types } = question
  if (kind === 'error') return ['--error', '--no-markup', `--title=${title}`, `--text=${text}`]
  if (kind === 'choice') {
    const labels = [`--ok-label=${yes}`, `--cancel-label=${no}`]
    // Without --no-markup, characters such as & and < in the text would be read as markup.
    return ['--question', '--no-markup', `--title=${title}`, `--text=${text}`, ...labels]
  }
  return [
    '--file-selection',
    `--title=${title}`,
    ...(path ? [`--filename=${path}`] : []),
    ...(kind === 'save' ? await zenitySaves(question) : ['--multiple', '--separator=\n']),
    ...types.map(type => `--file-filter=${type.label} | ${patterns(type)}`),
  ]
}

/** From its version 4 on, zenity asks before it replaces a file, and means to refuse being told so. */
async function zenitySaves(question: Question): Promise<string[]> {
  // If zenity is missing, the output has no number, parseInt gives NaN and the comparison is
  // false. That does no harm, since ask then finds the program missing.
  const { output } = await run('zenity', ['--version'], question)
  // Only the leading number counts: 3.44.0 gives 3 and 4.0.1 gives 4.
  return parseInt(output) >= 4 ? ['--save'] : ['--save', '--confirm-overwrite']
}

function kdialogArgs({ kind, title, path, text, yes, no, types }: Question): string[] {
  if (kind === 'error') return ['--title', title, '--error', text ?? '']
  if (kind === 'choice') {
    return ['--title', title, '--yesno', text ?? '', '--yes-label', yes ?? '', '--no-label', no ?? '']
  }
  const filter = types.map(type => `${type.label} (${patterns(type)})`).join('\n')
  // The filter is recognised by its position after the start path, so the home folder fills that
  // place when no path is given.
  const where = [path ?? homedir(), ...(filter ? [filter] : [])]
  return kind === 'save'
    ? ['--title', title, '--getsavefilename', ...where]
    : ['--title', title, '--multiple', '--separate-output', '--getopenfilename', ...where]
}

/**
 * Gets the question as JSON in its one argument. Cancelling raises an error in the script, so
 * osascript ends with a failure code and run reports a cancel. One type without extensions lifts
 * the filter for the whole dialog. The doubled backslash at the end leaves \n for the script
 * itself to read.
 */
const macScript = `function run([text]) {
  const ask = JSON.parse(text), app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.activate()
  if (ask.kind === 'error') return void app.displayAlert(ask.title, { message: ask.text, as: 'critical' })
  if (ask.kind === 'choice') {
    const buttons = { buttons: [ask.no, ask.yes], defaultButton: ask.no, cancelButton: ask.no }
    return void app.displayAlert(ask.title, { message: ask.text, ...buttons })
  }
  const start = ask.folder.startsWith('/') ? { defaultLocation: Path(ask.folder) } : {}
  if (ask.kind === 'save') {
    return app.chooseFileName({ withPrompt: ask.title, defaultName: ask.name, ...start }).toString()
  }
  const every = ask.types.some(type => type.extensions.length === 0)
  const ofType = every ? {} : { ofType: ask.types.flatMap(type => type.extensions) }
  return app.chooseFile({ withPrompt: ask.title, multipleSelectionsAllowed: true, ...ofType, ...start }).join('\\n')
}`

/**
 * Exit code 1 tells run that the user cancelled. The message box has fixed Yes and No buttons, so
 * the label for yes is added to the text as a question, as in "Close it?" followed by "Close?".
 * Output is set to UTF-8 so that paths with any letters arrive intact. The filter joins label and
 * patterns by bars: Media|*.mp4;*.m4a|All files|*.*
 */
const windowsScript = `
$ask = ConvertFrom-Json $env:TOVU_DIALOG
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
# Without an owner that is on top, a dialog of another program opens behind the editor's window.
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($ask.kind -eq 'error') { [void][Windows.Forms.MessageBox]::Show($owner, $ask.text, $ask.title); exit }
if ($ask.kind -eq 'choice') {
  $text = "$($ask.text)\`n\`n$($ask.yes)?"
  if ([Windows.Forms.MessageBox]::Show($owner, $text, $ask.title, 'YesNo') -eq 'Yes') { exit 0 } else { exit 1 }
}
if ($ask.kind -eq 'save') { $dialog = New-Object Windows.Forms.SaveFileDialog; $dialog.FileName = $ask.name }
else { $dialog = New-Object Windows.Forms.OpenFileDialog; $dialog.Multiselect = $true }
$dialog.Title = $ask.title
if ([IO.Path]::IsPathRooted($ask.folder)) { $dialog.InitialDirectory = $ask.folder }
$dialog.Filter = ($ask.types | ForEach-Object {
  $all = if ($_.extensions.Count) { ($_.extensions | ForEach-Object { "*.$_" }) -join ';' } else { '*.*' }
  "$($_.label)|$all"
}) -join '|'
if ($dialog.ShowDialog($owner) -ne 'OK') { exit 1 }
$dialog.FileNames -join "\`n"`
