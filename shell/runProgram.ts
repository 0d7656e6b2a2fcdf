import { execFile } from 'node:child_process'

/** Whether the program could be started and ended well. */
export function runProgram(program: string, args: readonly string[]): Promise<boolean> {
  return new Promise(done => {
    execFile(program, args, { windowsHide: true }, error => done(error === null))
  })
}
