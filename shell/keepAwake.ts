import { spawn } from 'node:child_process'

/** Keeps the machine from falling asleep until the answered function is called, or this process ends. */
export function keepAwake(): () => void {
  const [program, ...args] = command(String(process.pid))
  if (!program) return () => {}
  const child = spawn(program, args, { stdio: 'ignore' })
  child.on('error', () => {}) // not every system has it, and the work goes on without
  return () => void child.kill()
}

function command(pid: string): string[] {
  if (process.platform === 'darwin') return ['caffeinate', '-i', '-w', pid]
  if (process.platform !== 'linux') return []
  const why = ['--what=idle:sleep', '--who=Tovu-Mallo', '--why=A video is being made']
  return ['systemd-inhibit', ...why, 'tail', `--pid=${pid}`, '-f', '/dev/null']
}
