/*
 * English texts for four example tasks. Each has a title under the plain key, a short description
 * under `Desc` and a full request under `Prompt`.
 */
import type { Translated } from '../translated.ts';
import type { welcome as zh } from '../zh/welcome.ts';

/**
 * The prompts are instructions written in the user's voice, so rewording one changes what is asked
 * for, not just how it looks. Two of them speak of a document or CSV file that the user still has
 * to provide.
 */
export const welcome: Translated<typeof zh> = {
  docAnalysis: 'Analyze a document',
  docAnalysisDesc: 'Get the key points and conclusions of a long document',
  docAnalysisPrompt:
    'Please analyze the document I provide. Summarize its main points, key figures and conclusions, and point out anything worth double-checking.',
  creativeWriting: 'Creative writing',
  creativeWritingDesc: 'Turn an idea into a story, a piece of copy or a speech',
  creativeWritingPrompt:
    'I want to write a short piece. Ask me about the topic, the readers and the tone first, then offer three different openings to choose from.',
  processCSV: 'Process a CSV file',
  processCSVDesc: 'Clean up the data, summarize it by category and draw charts',
  processCSVPrompt:
    'Please read the CSV file I provide, clean up duplicate and missing data, summarize it by category and show the results in charts.',
  automateChrome: 'Automate the browser',
  automateChromeDesc: 'Let repetitive work on web pages run by itself',
  automateChromePrompt:
    "Please open the browser, search for today's technology news and put the titles, links and summaries of the top five stories into a table.",
};
