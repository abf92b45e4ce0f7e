import { nda, offerLetter, policy, statementOfWork } from "./agreements.ts";
import { executiveSummary, meetingAgenda, memo, pressRelease } from "./communications.ts";
import { corporateReport } from "./corporate-report.ts";
import { minimalistReport } from "./minimalist-report.ts";
import { invoice, meetingMinutes, resume } from "./office-forms.ts";
import {
  businessCase,
  productRoadmap,
  projectCharter,
  quarterlyBusinessReview,
  swotAnalysis,
} from "./planning.ts";
import { professionalReport } from "./professional-report.ts";
import { researchProposal } from "./research-proposal.ts";

/** In the order in which they are listed. */
export const docxTemplates = {
  professional_report_template: professionalReport,
  report_design1_minimalist: minimalistReport,
  report_design3_corporate: corporateReport,
  research_proposal_template: researchProposal,
  invoice_template: invoice,
  resume_template: resume,
  meeting_minutes_template: meetingMinutes,
  nda_template: nda,
  statement_of_work: statementOfWork,
  offer_letter: offerLetter,
  press_release: pressRelease,
  project_charter: projectCharter,
  business_case: businessCase,
  executive_summary: executiveSummary,
  quarterly_business_review: quarterlyBusinessReview,
  swot_analysis: swotAnalysis,
  product_roadmap: productRoadmap,
  memo_template: memo,
  meeting_agenda: meetingAgenda,
  policy_template: policy,
};
