/*
 * Times `stepRisk` on very long Bash commands and prints the mean milliseconds of a call with the
 * six functions that took the most time themselves. It asserts nothing: only an error or the
 * 60-second limit fails it.
 */
import { test } from 'vitest'
import { Session } from 'node:inspector/promises'
import { stepRisk } from './stepRisk'
import { diskForStep } from './disk'
import { programRisksForStep } from './programRisks'
import { SHOP } from '../../../test/kit/stepScene'
test('t', async () => {
  for (const command of ['mv '+'a '.repeat(14000),'curl -d a '+'https://api.shop.example '.repeat(7000), 'for f in '+'a '.repeat(2000)+'; do '+'rm $f;'.repeat(800)+' done', 'eval '.repeat(5000), 'env '.repeat(14000)]) {
  const s = new Session(); s.connect(); await s.post('Profiler.enable'); await s.post('Profiler.setSamplingInterval',{interval:100}); 
  // Ten calls go unmeasured, so that first-time compiling weighs less in the twenty that count.
  for (let i=0;i<10;i++) stepRisk('Bash',{command},{...SHOP,disk:diskForStep(), programRisks: programRisksForStep()})
  await s.post('Profiler.start')
  const t=performance.now()
  for (let i=0;i<20;i++) stepRisk('Bash',{command},{...SHOP,disk:diskForStep(), programRisks: programRisksForStep()})
  const all=(performance.now()-t)/20
  const {profile} = await s.post('Profiler.stop')
  const self = new Map<string,number>()
  const byId = new Map(profile.nodes.map(n=>[n.id,n]))
  // A sample's time goes to the function that was running, not to its callers.
  profile.samples!.forEach((id,i)=>{const n=byId.get(id)!; const k=n.callFrame.functionName+':'+n.callFrame.url.split('/').at(-1)+':'+n.callFrame.lineNumber; self.set(k,(self.get(k)??0)+profile.timeDeltas![i]!)})
  // The sums are microseconds over 20 calls, so 40000 / 20000 prints as 2.00ms per call.
  console.log(all.toFixed(1), command.slice(0,10), [...self].sort((a,b)=>b[1]-a[1]).slice(0,6).map(([k,v])=>k+' '+(v/20000).toFixed(2)+'ms').join('\n')+'\n')
  }
}, 60000)
