/** The schemas of the files of shared projects, and of where their executions take place. */
export * from '@quillstead/agent-protocol/hosted_execution'
export * from '@quillstead/agent-protocol/hosted_project'
export * from '@quillstead/agent-protocol/hosted_workspace'
export * from '@quillstead/agent-protocol/hosted_workspace_publication'
