/** Each entry brings the database one version further. Released entries are never edited, only followed. */
export const migrations = [
  `
  CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;

  CREATE TABLE accounts (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE COLLATE NOCASE,
    firstName TEXT, lastName TEXT, phone TEXT, avatar TEXT,
    passwordHash TEXT NOT NULL,
    emailConfirmed INTEGER NOT NULL,
    defaultMethod TEXT,
    createdAt INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    quotaBytes INTEGER NOT NULL,
    createdAt INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE members (
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL,
    PRIMARY KEY (workspaceId, accountId)
  ) STRICT;

  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    deviceHash TEXT NOT NULL,
    createdAt INTEGER NOT NULL,
    expiresAt INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX sessionsOfAccount ON sessions (accountId);
  CREATE TABLE refreshTokens (
    hash TEXT PRIMARY KEY,
    sessionId TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    replaces TEXT,
    spentAt INTEGER
  ) STRICT;
  CREATE INDEX refreshTokensOfSession ON refreshTokens (sessionId);
  CREATE INDEX refreshTokenSuccessors ON refreshTokens (replaces);
  CREATE TABLE signIns (
    id TEXT PRIMARY KEY,
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    eventType TEXT NOT NULL,
    deviceName TEXT NOT NULL, deviceHash TEXT NOT NULL,
    ipAddress TEXT,
    createdAt INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX signInsOfAccount ON signIns (accountId, createdAt);

  CREATE TABLE codes (
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    purpose TEXT NOT NULL,
    codeHash TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    expiresAt INTEGER NOT NULL,
    PRIMARY KEY (accountId, purpose)
  ) STRICT;
  CREATE TABLE challenges (
    tokenHash TEXT PRIMARY KEY,
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    codeHash TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    expiresAt INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE secondFactors (
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    method TEXT NOT NULL,
    confirmed INTEGER NOT NULL,
    secret TEXT NOT NULL DEFAULT '',
    lastStep INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (accountId, method, confirmed)
  ) STRICT;

  CREATE TABLE folders (
    id TEXT PRIMARY KEY,
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    scope TEXT NOT NULL, scopeId TEXT,
    parentId TEXT REFERENCES folders ON DELETE CASCADE,
    name TEXT NOT NULL,
    isBundle INTEGER NOT NULL DEFAULT 0,
    createdAt INTEGER NOT NULL, updatedAt INTEGER NOT NULL, deletedAt INTEGER
  ) STRICT;
  CREATE INDEX foldersOfWorkspace ON folders (workspaceId, parentId);
  CREATE INDEX foldersInFolder ON folders (parentId);
  CREATE TABLE files (
    id TEXT PRIMARY KEY,
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    scope TEXT NOT NULL, scopeId TEXT,
    folderId TEXT REFERENCES folders ON DELETE SET NULL,
    displayName TEXT NOT NULL,
    mimeType TEXT NOT NULL,
    size INTEGER NOT NULL,
    blob TEXT NOT NULL,
    category TEXT, note TEXT,
    facts TEXT,
    copiedFrom TEXT,
    createdAt INTEGER NOT NULL, updatedAt INTEGER NOT NULL, deletedAt INTEGER
  ) STRICT;
  CREATE INDEX filesOfWorkspace ON files (workspaceId, deletedAt, folderId, size);
  CREATE INDEX filesInFolder ON files (folderId);

  CREATE TABLE uploads (
    id TEXT PRIMARY KEY,
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    sizeBytes INTEGER NOT NULL,
    partSize INTEGER NOT NULL,
    category TEXT,
    fileId TEXT REFERENCES files ON DELETE CASCADE,
    createdAt INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE uploadParts (
    uploadId TEXT NOT NULL REFERENCES uploads ON DELETE CASCADE,
    partNumber INTEGER NOT NULL,
    etag TEXT NOT NULL,
    PRIMARY KEY (uploadId, partNumber)
  ) STRICT;

  CREATE TABLE projects (
    id TEXT PRIMARY KEY REFERENCES files ON DELETE CASCADE,
    bundleId TEXT REFERENCES folders ON DELETE SET NULL,
    name TEXT NOT NULL,
    visibility TEXT NOT NULL,
    contentHash TEXT NOT NULL
  ) STRICT;
  CREATE INDEX projectsOfBundle ON projects (bundleId);
  CREATE TABLE projectMedia (
    projectId TEXT NOT NULL REFERENCES projects ON DELETE CASCADE,
    fileId TEXT NOT NULL,
    PRIMARY KEY (projectId, fileId)
  ) STRICT;
  CREATE INDEX projectsOfMedia ON projectMedia (fileId);
  CREATE TABLE leases (
    projectId TEXT PRIMARY KEY REFERENCES projects ON DELETE CASCADE,
    generation INTEGER NOT NULL,
    clientId TEXT,
    accountId TEXT REFERENCES accounts ON DELETE SET NULL,
    deviceLabel TEXT NOT NULL,
    since INTEGER NOT NULL,
    expiresAt INTEGER NOT NULL
  ) STRICT;
  `,
  // Earlier versions gave the machine's owner a password that nobody knew.
  `
  INSERT INTO settings
    SELECT 'machineOwner', accountId FROM signIns WHERE deviceName = 'This computer' ORDER BY createdAt LIMIT 1;
  UPDATE accounts SET passwordHash = ''
    WHERE id IN (SELECT value FROM settings WHERE name = 'machineOwner')
    AND id NOT IN (SELECT accountId FROM signIns WHERE eventType = 'password_reset');
  `,
  `
  CREATE TABLE templates (
    id TEXT PRIMARY KEY,
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    authorId TEXT REFERENCES accounts ON DELETE SET NULL,
    slug TEXT NOT NULL,
    name TEXT NOT NULL,
    category TEXT NOT NULL,
    status TEXT NOT NULL,
    composition TEXT NOT NULL,
    poster TEXT NOT NULL,
    createdAt INTEGER NOT NULL,
    UNIQUE (workspaceId, slug)
  ) STRICT;
  CREATE TABLE templateMedia (
    templateId TEXT NOT NULL REFERENCES templates ON DELETE CASCADE,
    fileId TEXT NOT NULL,
    blob TEXT NOT NULL,
    displayName TEXT NOT NULL,
    mimeType TEXT NOT NULL,
    size INTEGER NOT NULL,
    PRIMARY KEY (templateId, fileId)
  ) STRICT;
  `,
  `
  CREATE TABLE finishedWork (
    workspaceId TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    requestId TEXT NOT NULL,
    answer TEXT NOT NULL,
    createdAt INTEGER NOT NULL,
    PRIMARY KEY (workspaceId, requestId)
  ) STRICT;
  `,
  `
  CREATE TABLE tries (
    accountId TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    secret TEXT NOT NULL,
    triedAt INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX triesOfAccount ON tries (accountId, secret, triedAt);
  `,
  `ALTER TABLE finishedWork ADD COLUMN ordered TEXT NOT NULL DEFAULT ''`,
]
