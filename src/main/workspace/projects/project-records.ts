import type { LocalProject, Project, ProjectMeta, SshProject } from '#shared/projects.ts'
import { err, ok, type Failure, type Result } from '#shared/result.ts'

import { all, db, first, NOW, type Row } from '../../core/db/index.ts'
import { isSameFolder } from '../../host/fs/index.ts'
import { projectEvents } from './project-events.ts'

export function mapProjectRowToProject(row: Row<'projects'>): Project {
  return row.workspace_provider === 'local' ? toLocalProject(row) : toSshProject(row)
}

function toLocalProject(row: Row<'projects'>): LocalProject {
  return { type: 'local', ...toRecord(row) }
}

function toSshProject(row: Row<'projects'>): SshProject {
  return { type: 'ssh', ...toRecord(row), connectionId: row.ssh_connection_id }
}

function toRecord({ id, name, path, description, logo, base_ref, created_at, updated_at }: Row<'projects'>) {
  const baseRef = base_ref ?? 'main'
  return { id, name, path, description, logo, baseRef, createdAt: created_at, updatedAt: updated_at }
}

const projects = db.selectFrom('projects').selectAll()

/** All projects, the last changed first. */
export function getProjects(): Project[] {
  return all(projects.orderBy('updated_at', 'desc')).map(mapProjectRowToProject)
}

export function getProjectById(projectId: string): Project | undefined {
  const row = first(projects.where('id', '=', projectId))
  return row && mapProjectRowToProject(row)
}

export function getLocalProjectByPath(path: string): LocalProject | undefined {
  const row = all(projects.where('workspace_provider', '=', 'local')).find(project => isSameFolder(project.path, path))
  return row && toLocalProject(row)
}

export function getSshProjectByPath(path: string, connectionId: string): SshProject | undefined {
  const row = first(projects.where('path', '=', path).where('ssh_connection_id', '=', connectionId))
  return row && toSshProject(row)
}

export function getProjectMeta(projectId: string): ProjectMeta | null {
  const project = getProjectById(projectId)
  if (!project) return null
  const tags = all(db.selectFrom('project_tags').select('tag').where('project_id', '=', projectId))
  return { name: project.name, description: project.description, tags: tags.map(({ tag }) => tag) }
}

/** Absent fields stay as they are. Null clears a field. */
export function updateProjectMeta(
  projectId: string,
  { name, description, logo }: { name?: string; description?: string | null; logo?: string | null },
): Result<undefined, Failure<'project-not-found'>> {
  const row = first(
    db
      .updateTable('projects')
      .set({ name, description, logo, updated_at: NOW })
      .where('id', '=', projectId)
      .returningAll(),
  )
  if (!row) return err({ type: 'project-not-found', message: 'The project is no longer there.' })
  projectEvents._emit('project:updated', mapProjectRowToProject(row))
  return ok()
}
