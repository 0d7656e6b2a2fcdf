/*
 * Builds a database as the first migration left it, starts the cloud on it and checks whether its
 * owner gets in without a password. The sign-in history decides: a password reset means that they
 * chose one themselves.
 */
import Sqlite from 'better-sqlite3'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { migrations } from '../migrations'
import { startCloud } from '../server'

test.each([
  { events: ['login'], isLetIn: true },
  { events: ['login', 'password_reset'], isLetIn: false }, // they chose a password meanwhile
])('the owner of an earlier version with $events is let in: $isLetIn', async ({ events, isLetIn }) => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'tovu-owner-'))
  onTestFinished(() => rmSync(dataFolder, { recursive: true }))
  const db = new Sqlite(join(dataFolder, 'cloud.db'))
  db.exec(migrations[0] ?? '')
  // Version 1 tells the cloud that the first migration has run, so that it applies only the later
  // ones.
  db.exec(`
    INSERT INTO accounts (id, email, passwordHash, emailConfirmed, createdAt) VALUES ('o', 'o@x.local', 'a.b', 1, 1);
    INSERT INTO workspaces VALUES ('w', 'Films', 100, 1);
    INSERT INTO members VALUES ('w', 'o', 'owner');
    PRAGMA user_version = 1;`)
  // The event also serves as the row's id, so a case can't list one twice.
  for (const event of events)
    db.prepare(`INSERT INTO signIns VALUES (?, 'o', ?, 'This computer', 'h', NULL, 1)`).run(event, event)
  db.close()

  const cloud = await startCloud({ dataFolder, port: 0, print: () => undefined })
  onTestFinished(() => cloud.close())
  expect(cloud.owner()).toMatchObject({ email: 'o@x.local', hasPassword: !isLetIn })
  expect(cloud.signInOwner()?.organizations[0]?.id).toBe(isLetIn ? 'w' : undefined)
})
