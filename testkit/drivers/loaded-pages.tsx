// The pages that the application loads when they are first wanted. On a busy machine that can take a minute, which a
// test that goes there would count as its own.
import "../../app/home/new-session/page.tsx"
import "../../app/session/route.tsx"
import "../../app/session/followups/waiting-queues.tsx"
