export { hasTaskSource } from './task-hub-access.ts'
export { openTaskHubExternalDecision } from './open-external-decision.ts'
export { useTaskHubUserTaskStore } from './task-hub-user-tasks.ts'
export { default as TaskHubToolResultPanel } from './TaskHubToolResultPanel.vue'
